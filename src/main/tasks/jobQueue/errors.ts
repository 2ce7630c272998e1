/** The store's lock can't be had, or was lost. */
export class StoreLockedError extends Error {
  readonly code = "STORE_LOCKED";
}

/** The store stays as it was, since it could not be read or written. */
export class StorePersistError extends Error {
  readonly code = "STORE_PERSIST_FAILED";
}
