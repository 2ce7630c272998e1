import { byId } from "../../../../../src/pages/shared/page.ts";
import type { RoomCheckRequest, RoomStartRequest } from "../../../../../src/shared/channels/clinic/roomListener.ts";
import type { Area } from "../Area.ts";
import { askPractice, note, say, sayingFailure, tarnel } from "../parts.ts";
import { isRecording, startRecording } from "./recording.ts";

/** The real web app listens for a moment before it judges. */
const JUDGING_MS = 3000;

const checks = new Map<string, ReturnType<typeof setTimeout>>();
let failsNextStart = false;

/** The web app's side of the room listener: it gives the verdict that was chosen here, and records when it is asked to. */
export function roomListener(area: Area): void {
  area.section(`
    <h2>The room listener</h2>
    <p id="listener" role="status"></p>
    <form>
      <label>The microphone plays
        <select id="sound">
          <option value="silence">Silence</option>
          <option value="visit">A visit</option>
          <option value="radio">A radio</option>
        </select>
      </label>
      <label>This page's verdict
        <select id="verdict">
          <option value="visit">A visit</option>
          <option value="unsure">Unsure</option>
          <option value="not_visit">Not a visit</option>
          <option value="no_words">No words heard</option>
          <option value="unavailable/no_allowance">No minutes left</option>
          <option value="unavailable/signed_out">Signed out</option>
          <option value="unavailable/mic">No microphone</option>
          <option value="busy">Busy</option>
          <option value="">None at all</option>
        </select>
      </label>
    </form>
    <p id="playing" role="status"></p>`);
  area.trouble("The next appointment won't start", async () => {
    failsNextStart = true;
    return "The page will say that it failed.";
  });

  const sound = byId<HTMLSelectElement>("sound");
  sound.addEventListener("change", () => void sayingFailure(byId("playing"), () => play(sound.value)));
  area.whenOpened(async () => {
    sound.value = await askPractice("/practice/microphone");
    await showStatus();
  });
  setInterval(() => area.panel.hidden || void showStatus(), 1000);

  tarnel.onRoomListenerCheckRequested(judge);
  tarnel.onRoomListenerCheckCancelled(({ requestId }) => {
    clearTimeout(checks.get(requestId));
    checks.delete(requestId);
    note("The check was withdrawn");
  });
  tarnel.onRoomListenerStartRequested(startAppointment);
}

async function showStatus(): Promise<void> {
  const { state, detail } = await tarnel.getRoomListenerStatus();
  say(byId("listener"), `Status: ${state}${detail ? ` (${detail})` : ""}`, state === "unavailable");
}

/** A microphone that is open plays on what it had, so the listener is switched off and on again. */
async function play(name: string): Promise<void> {
  await askPractice("/practice/microphone", name);
  if ((await tarnel.getRoomListenerStatus()).enabled) {
    for (const enabled of [false, true]) await tarnel.saveSettings({ roomListener: { enabled } });
  }
  const asks = "Tarnel asks after about a minute, or after two when nobody is due on the schedule.";
  say(byId("playing"), name === "visit" ? asks : "Tarnel won't ask.");
}

function judge({ requestId }: RoomCheckRequest): void {
  note("Tarnel asks whether this is a visit");
  const answer = () => {
    const [verdict, unavailable] = byId<HTMLSelectElement>("verdict").value.split("/");
    checks.delete(requestId);
    if (verdict) void tarnel.reportRoomListenerCheck({ requestId, verdict, unavailable, words: 9, seconds: 3 });
  };
  checks.set(requestId, setTimeout(answer, JUDGING_MS));
}

function startAppointment({ requestId, reason }: RoomStartRequest): void {
  note(`Tarnel asks to start the appointment (${reason})`);
  const refusal = isRecording() ? "already_live" : failsNextStart ? "failed" : null;
  failsNextStart = false;
  if (!refusal) startRecording();
  void tarnel.reportRoomListenerStart({ requestId, ok: !refusal, reason: refusal });
}
