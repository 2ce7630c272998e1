// What keeps the model on today's date, of which it has no sense of its own.

const PAST_RANGE_NOTE_MARKER = "entirely BEFORE today";

/** Follows every tool result. */
export function toolResultDateAnchor(today: string): string {
  return `\n(reference: today is ${today})`;
}

export function pastRangeNote(toDate: string, today: string): string | undefined {
  if (toDate >= today) return undefined;
  return `NOTE: this range ends ${toDate}, ${PAST_RANGE_NOTE_MARKER} (${today}). If the user asked about upcoming/future appointments, call again with a range starting at today.`;
}

/** The name under which the fleet counts a tool's note. */
export function invariantCodeForNote(note: string | undefined): "past_range_query" | null {
  return note?.includes(PAST_RANGE_NOTE_MARKER) ? "past_range_query" : null;
}
