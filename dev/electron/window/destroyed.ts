const STILL_ANSWERS = ["constructor", "destroy", "emit", "isDestroyed", "markDestroyed"];

/** What has gone throws at whatever else it is asked, as in Electron. Its events and the fields not named here stay. */
export function refuseCalls(gone: object, ...fields: string[]): void {
  const methods = Object.getOwnPropertyNames(Object.getPrototypeOf(gone)).filter(
    (name) => !STILL_ANSWERS.includes(name),
  );
  for (const name of [...methods, ...fields]) {
    Object.defineProperty(gone, name, {
      get() {
        throw new TypeError("Object has been destroyed");
      },
    });
  }
}
