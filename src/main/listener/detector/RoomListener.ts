import { DEFAULT_ROOM_LISTENER_CONFIG, looseTierConfig, type RoomListenerConfig } from "./config.ts";
import type { RoomContext } from "./decision/context.ts";
import type { RoomEvent } from "./decision/events.ts";
import { RoomDecision } from "./decision/RoomDecision.ts";
import { FrameStream } from "./frames/FrameStream.ts";
import { ConversationTracker } from "./tracker/ConversationTracker.ts";
import type { RoomEvidence } from "./tracker/evidence.ts";

/**
 * The detector: sound goes in, and "ask", "start" or "take it back" comes out. Sound is cut into frames, two trackers
 * (a strict and a loose one) make evidence of them, and the decision weighs that. No clock, no file, no Electron.
 */
export class RoomListener {
  readonly config: RoomListenerConfig;
  readonly decision: RoomDecision;
  #tiers: ReturnType<typeof freshTiers>;

  constructor(config = DEFAULT_ROOM_LISTENER_CONFIG) {
    this.config = config;
    this.decision = new RoomDecision(config);
    this.#tiers = freshTiers(config);
  }

  /** Mono samples from -1 to 1, at the configured rate. */
  push(samples: Float32Array): void {
    this.#tiers.frames.push(samples);
  }

  evidence(): RoomEvidence {
    return this.#tiers.strict.evidence();
  }

  looseEvidence(): RoomEvidence {
    return this.#tiers.loose.evidence();
  }

  update(nowMs: number, context: RoomContext): RoomEvent | null {
    if (this.#tiers.frames.audioTimeMs === 0) return this.decision.update(nowMs, null, context, null);
    return this.decision.update(nowMs, this.evidence(), context, this.looseEvidence());
  }

  /** Forgets all that was heard; the decision keeps its state. */
  resetAudio(): void {
    this.#tiers = freshTiers(this.config);
  }
}

function freshTiers(config: RoomListenerConfig) {
  const strict = new ConversationTracker(config);
  const loose = new ConversationTracker(looseTierConfig(config));
  const frames = new FrameStream(config, (frame) => {
    strict.processFrame(frame);
    loose.processFrame(frame);
  });
  return { frames, strict, loose };
}
