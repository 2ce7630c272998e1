const LONGEST_LINE = 400;

/** What a release says of itself as plain lines, without tags and bullets. */
export function plainLines(notes: string): string[] {
  const lines = notes.split(/\r?\n/).map((line) =>
    line
      .replace(/<[^>]*>/g, "")
      .replace(/^\s*(?:[-*•]|\d+\.)\s+/, "")
      .trim()
      .slice(0, LONGEST_LINE),
  );
  return lines.filter(Boolean);
}
