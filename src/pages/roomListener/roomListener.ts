// The room listener's ear: a page that is never shown. It passes the microphone's sound on, and keeps none.
import type { RoomListenerApi } from "../../pageApi/roomListener.ts";
import { ROOM_LISTENER_CHUNK_SAMPLES, TARGET_SAMPLE_RATE } from "../../shared/roomCapture.ts";
import { ChunkAccumulator } from "./ChunkAccumulator.ts";
import { StreamingResampler } from "./StreamingResampler.ts";

const BLOCK_FRAMES = 2048;
/** Each of these aids would level out just what tells a voice in the room from one behind the wall. */
const AS_IT_SOUNDS = { echoCancellation: false, noiseSuppression: false, autoGainControl: false, channelCount: 1 };

const { roomListener } = window as { roomListener?: RoomListenerApi };
/** What nobody holds on to is collected, even while it plays. */
const held: object[] = [];

if (roomListener) void listen(roomListener);

async function listen(program: RoomListenerApi): Promise<void> {
  let stream: MediaStream | undefined;
  try {
    stream = await navigator.mediaDevices.getUserMedia({ audio: AS_IT_SOUNDS });
    const { context, source } = openSource(stream);
    const processor = chunker(context, program.chunk);
    // Blocks are only processed on their way to the speakers, so they go there, silenced.
    source
      .connect(processor)
      .connect(new GainNode(context, { gain: 0 }))
      .connect(context.destination);
    held.push(stream, source, processor);
    if (context.state !== "running") context.resume().catch(() => {});

    const tracks = stream.getAudioTracks();
    for (const track of tracks) track.addEventListener("ended", () => program.status({ kind: "ended" }));
    program.status({ kind: "started", sampleRate: context.sampleRate, device: tracks[0]?.label ?? "" });
  } catch (error) {
    for (const track of stream?.getTracks() ?? []) track.stop();
    program.status({ kind: "error", name: error instanceof Error ? error.name : "" });
  }
}

/** At the detector's rate where the browser can, else at the device's own. */
function openSource(stream: MediaStream) {
  let context: AudioContext | undefined;
  try {
    context = new AudioContext({ sampleRate: TARGET_SAMPLE_RATE });
    return { context, source: context.createMediaStreamSource(stream) };
  } catch {
    context?.close().catch(() => {});
    context = new AudioContext();
    return { context, source: context.createMediaStreamSource(stream) };
  }
}

function chunker(context: AudioContext, send: (chunk: Float32Array) => void): AudioNode {
  const resampler = new StreamingResampler(Math.round(context.sampleRate));
  const chunks = new ChunkAccumulator(ROOM_LISTENER_CHUNK_SAMPLES);
  const processor = context.createScriptProcessor(BLOCK_FRAMES, 1, 1);
  processor.onaudioprocess = ({ inputBuffer }) => {
    for (const chunk of chunks.push(resampler.process(inputBuffer.getChannelData(0)))) send(chunk);
  };
  return processor;
}
