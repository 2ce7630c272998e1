const MAX_TRACE_FRAMES = 20;
const TRACE_FRAMES_MAX_CHARS = 2000;

/** As many of the first frames as an incident may carry. */
export function capFrames(frames: readonly string[]): string[] {
  let length = "[]".length;
  const fitting: string[] = [];
  for (const frame of frames.slice(0, MAX_TRACE_FRAMES)) {
    length += frame.length + '"",'.length;
    if (length > TRACE_FRAMES_MAX_CHARS) break;
    fitting.push(frame);
  }
  return fitting;
}

/** The calls that a main-process error came through, "<file>:<line>:<function>". */
export function extractTraceFramesFromStack(stack?: string): string[] {
  const frames = (stack ?? "").split("\n").flatMap((line) => {
    const [, name, file, number] = /^\s*at (?:(.*?) \()?(.+?):(\d+):\d+\)?$/.exec(line) ?? [];
    return file ? [`${file}:${number}:${name || "anonymous"}`] : [];
  });
  return capFrames(frames);
}
