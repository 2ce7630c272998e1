// The narration as the engine's compile reads it: on the clock of its own recording.
import type { NarrationUtterance } from "../../narration/speechService.ts";

const DEMO_TRANSCRIPT_SCHEMA = "demo-transcript/v1";
const NO_NARRATION =
  "No narration was recorded for this demonstration. Learn the workflow from the captured on-screen actions alone.";

export interface DemoTranscriptSegment {
  t0_ms: number;
  t1_ms: number;
  text: string;
}

export interface DemoTranscript {
  schema: typeof DEMO_TRANSCRIPT_SCHEMA;
  segments: DemoTranscriptSegment[];
}

export function buildDemoTranscript(segments: DemoTranscriptSegment[]): DemoTranscript {
  return { schema: DEMO_TRANSCRIPT_SCHEMA, segments };
}

export function segmentsOnRecorderClock(
  utterances: NarrationUtterance[],
  audioStartEpochMs: number,
  sessionStartEpochMs: number,
): DemoTranscriptSegment[] {
  const onClock = (seconds: number) => Math.round(seconds * 1000 + (audioStartEpochMs - sessionStartEpochMs));
  const segments = utterances.map(({ startSec, endSec, text }) => {
    const t0_ms = Math.max(0, onClock(startSec));
    return { t0_ms, t1_ms: Math.max(t0_ms, onClock(endSec)), text };
  });
  return segments.sort((a, b) => a.t0_ms - b.t0_ms);
}

/** Stands in for the narration of a demo that has none. */
export function silentSegment(elapsedMs: number): DemoTranscriptSegment {
  return { t0_ms: 0, t1_ms: Math.max(1000, elapsedMs), text: NO_NARRATION };
}
