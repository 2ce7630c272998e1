const SECRET_FLAG_RE = /token|secret|password|passwd|api-key|api_key|apikey|credential|auth/i;

/** The engine's arguments without the values of secret flags. */
export function sanitizeArgv(argv: readonly string[]): string[] {
  let hideNext = false;
  return argv.map((argument) => {
    if (hideNext) {
      hideNext = false;
      return "[redacted]";
    }
    if (!argument.startsWith("-")) return argument;
    const equals = argument.indexOf("=", 1);
    const flag = argument.slice(0, equals);
    if (equals > 0 && SECRET_FLAG_RE.test(flag)) return `${flag}=[redacted]`;
    hideNext = SECRET_FLAG_RE.test(argument);
    return argument;
  });
}
