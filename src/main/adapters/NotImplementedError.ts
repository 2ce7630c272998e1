/** An adapter was asked for something that its practice software can't be given this way. */
export class NotImplementedError extends Error {
  override readonly name = "NotImplementedError";

  constructor(adapterId: string, method: string) {
    super(`${adapterId}.${method} is not implemented yet`);
  }
}
