import { byId } from "../../../../../src/pages/shared/page.ts";
import type { LiveCallView } from "../../../../../src/shared/channels/clinic/automation.ts";
import type { Area } from "../Area.ts";
import { note, onPress, say, tarnel } from "../parts.ts";

/** Each line takes two beats: one while it is spoken, one when it stands. */
const BEAT_MS = 1800;

const CONVERSATION: (LiveCallView["transcript"][number] & { activity?: string })[] = [
  { role: "assistant", text: "Good morning, this is the front desk. How can I help?" },
  { role: "caller", text: "Hi, it's Maya Okafor. I chipped a tooth last night." },
  { role: "assistant", text: "I'm sorry to hear that. What is your date of birth?" },
  { role: "caller", text: "March fifth, 1988." },
  { role: "assistant", text: "Thank you, Maya. Let me look for a time today.", activity: "Looking for a free time" },
  { role: "assistant", text: "We have 2:30 this afternoon. Would that suit you?" },
  { role: "caller", text: "That's perfect, thank you." },
];
const VERIFIED_AFTER_LINES = 4;

let call: LiveCallView | null = null;
let nextBeat: ReturnType<typeof setTimeout> | undefined;

/** A short call that the receptionist handles, unless a person takes it over. */
export function phoneCall(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Phone</h2>
      <button id="ring" type="button" class="primary">A call comes in</button>
    </div>
    <p id="phone" role="status">Nobody is on the line.</p>`);

  onPress(byId("ring"), byId("phone"), ring);
  tarnel.onLiveCallTakeOverRequested(({ callId }) => {
    if (callId !== call?.callId) return;
    note("Somebody asked to take the call over");
    tell({ takeoverState: "transferring", partial: undefined, activity: undefined }, hangUp, 2 * BEAT_MS);
  });
}

function ring(): void {
  const startedAtMs = Date.now();
  call = {
    callId: `call-${startedAtMs}`,
    status: "live",
    callerNumber: "+1 555 010 0142",
    verified: false,
    startedAtMs,
    transcript: [],
    takeoverConfigured: true,
  };
  say(byId("phone"), "The receptionist is on the line.");
  tell({}, () => speak(0));
}

function speak(index: number): void {
  const line = CONVERSATION[index];
  if (!line) {
    hangUp();
    return;
  }
  const { role, text, activity } = line;
  const transcript = CONVERSATION.slice(0, index + 1);
  const caller = transcript.length >= VERIFIED_AFTER_LINES ? { callerName: "Maya Okafor", verified: true } : {};
  tell({ partial: { role, text: text.slice(0, text.length / 2) } }, () => {
    tell({ ...caller, transcript, activity, partial: undefined }, () => speak(index + 1));
  });
}

function hangUp(): void {
  tell({ status: "ended", endedAtMs: Date.now() });
  call = null;
  say(byId("phone"), "Nobody is on the line.");
}

function tell(change: Partial<LiveCallView>, next?: () => void, afterMs = BEAT_MS): void {
  if (!call) return;
  call = { ...call, ...change };
  void tarnel.updateLiveCallOverlay(call);
  clearTimeout(nextBeat);
  if (next) nextBeat = setTimeout(next, afterMs);
}
