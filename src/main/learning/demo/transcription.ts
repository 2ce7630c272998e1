// From a demo's audio to its transcript. The voice lies on the disk only meanwhile, or the demo fails.
import { log, messageOf } from "../../base/log.ts";
import { unlessAborted } from "../../base/time/timing.ts";
import type { NarrationAudio } from "../narration/capture.ts";
import { type NarrationUtterance, transcribeDemoNarration } from "../narration/speechService.ts";
import { type ActiveDemo, clampErrorText } from "./activeDemo.ts";
import {
  buildDemoTranscript,
  type DemoTranscript,
  segmentsOnRecorderClock,
  silentSegment,
} from "./formats/transcript.ts";
import { deleteAudio, stageAudio } from "./sessionFolder.ts";

const MIN_AUDIO_BYTES = 512;

/** `unheard` says that the person may have said something which the transcript lacks. Throws what they are to be told. */
export async function transcriptOf(
  demo: ActiveDemo,
  narration: NarrationAudio | null,
  cancelled: AbortSignal,
): Promise<{ transcript: DemoTranscript; unheard: boolean }> {
  const { sessionDir, sessionStartEpochMs, capture } = demo;
  const hasAudio = narration !== null && narration.audio.length >= MIN_AUDIO_BYTES;
  const utterances = hasAudio ? await transcribeStaged(sessionDir, narration, cancelled) : null;
  if (!hasAudio) log("demoManager", "no narration was recorded — compiling from events alone");
  const spoken = segmentsOnRecorderClock(utterances ?? [], capture?.audioStartedAtMs ?? 0, sessionStartEpochMs);
  const segments = spoken.length > 0 ? spoken : [silentSegment(Date.now() - sessionStartEpochMs)];
  return { transcript: buildDemoTranscript(segments), unheard: utterances === null };
}

async function transcribeStaged(
  sessionDir: string,
  { audio, mimeType }: NarrationAudio,
  cancelled: AbortSignal,
): Promise<NarrationUtterance[] | null> {
  try {
    stageAudio(sessionDir, audio);
  } catch (error) {
    log("demoManager", `narration audio write failed: ${messageOf(error)}`);
    throw new Error("the narration recording could not be processed — the demo was not saved; please try again");
  }
  const utterances = await unlessAborted(transcribeDemoNarration(audio, mimeType, cancelled), cancelled).catch(
    (error) => {
      const why = clampErrorText(messageOf(error), 160);
      if (!cancelled.aborted)
        log("demoManager", `narration transcription failed — compiling from events alone: ${why}`);
      return null;
    },
  );
  try {
    deleteAudio(sessionDir);
  } catch {
    throw new Error("the narration audio could not be deleted — recording failed (fail-closed)");
  }
  return utterances;
}
