/** The engine can't be found, started or used now. */
export class CUAUnavailableError extends Error {
  override name = "CUAUnavailableError";

  constructor(reason: string) {
    super(`The on-screen agent is not available: ${reason}`);
  }
}

export class CUATimeoutError extends Error {
  override name = "CUATimeoutError";

  constructor(args: string[], timeoutMs: number) {
    super(`The on-screen agent timed out (workflow '${args.join(" ")}', ${timeoutMs}ms)`);
  }
}

/** The run ended by itself and left no result. */
export class CUAFailureError extends Error {
  override name = "CUAFailureError";

  constructor(workflow: string, end: { exitCode: number; signal: string | null; stderr: string }) {
    const how = end.signal
      ? `killed by signal ${end.signal} (likely cancelled, app teardown, or AV interception)`
      : `exited with code ${end.exitCode}`;
    super(`The on-screen agent's run ('${workflow}') ${how}. Last stderr: ${end.stderr.slice(-500)}`);
  }
}

/** The run was ended by a signal and left no result. */
export class CUACancelledError extends Error {
  override name = "CUACancelledError";

  constructor(workflow: string, signal: string) {
    super(`The on-screen agent's run ('${workflow}') was cancelled (signal ${signal})`);
  }
}
