// What the main process and the narration page say to each other.

export interface NarrationCaption {
  text: string;
  isFinal: boolean;
  /** Where it begins in the recording. */
  startMs?: number;
}

/** The page offers these as `window.narration`, and the main process calls them. */
export interface NarrationPage {
  start(): Promise<{ ok: true; mime: string } | { ok: false; error: string }>;
  /** The level goes from 0 to 1, and is null while there is none. Without its microphone the recording has ended. */
  status(): { level: number | null; ended: boolean };
  openLive(address: string, protocols: string[]): { ok: boolean };
  /** The captions since the last call, and whether the stream has failed since. */
  drain(): { captions: NarrationCaption[]; failed: boolean };
  stop(): Promise<{ bytes: number; mime: string }>;
  /** These bytes of what was recorded until the stop, in base64. */
  audio(from: number, to: number): Promise<string>;
}
