/** One diagnostic line on standard error: `[tag] message`. The main log keeps the lines whose tag it knows. */
export function log(tag: string, message: string): void {
  process.stderr.write(`[${tag}] ${message}\n`);
}

/** What a log line says of something thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
