import { byId } from "../../../../../src/pages/shared/page.ts";
import type { Area } from "../Area.ts";
import { note, onPress, say, tarnel } from "../parts.ts";

const APPOINTMENT = "practice-visit";
const PATIENT = "Owen Whitford";
const SILENCE_MS = 30_000;

let telling: ReturnType<typeof setInterval>[] = [];

/** A visit that is being recorded, as far as Tarnel knows of it: no microphone is opened. */
export function recording(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Recording</h2>
      <button id="go-silent" type="button">The room goes silent</button>
      <button id="record" type="button" class="primary">Record a visit</button>
    </div>
    <p id="recording" role="status">Nothing is being recorded.</p>`);

  onPress(byId("record"), byId("recording"), () => (isRecording() ? stop() : startRecording()));
  onPress(byId("go-silent"), byId("recording"), warn);
  tarnel.scribeHud.onEnd(() => {
    note("End was pressed on the recording's card");
    stop();
  });
  tarnel.onSilenceWarningChoice(({ choice }) => {
    note(`Silence warning: ${choice}`);
    if (choice === "dismiss" || choice === "superseded") return;
    stop();
    if (choice === "end_and_new") startRecording();
  });
}

export const isRecording = () => telling.length > 0;

export function startRecording(): void {
  const runningSinceMs = Date.now();
  const update = () => {
    void tarnel.setRecordingActive(true);
    void tarnel.scribeHud.update({ patientName: PATIENT, recordedMs: 0, runningSinceMs });
  };
  const speak = () => tarnel.scribeHud.level(Math.abs(Math.sin(Date.now() / 700)) * (0.4 + Math.random() * 0.5));
  telling = [setInterval(update, 2000), setInterval(speak, 120)];
  update();
  say(byId("record"), "End the visit");
  say(byId("recording"), `Recording ${PATIENT}. Click beside this window to see the recording's card.`);
}

function stop(): void {
  for (const timer of telling.splice(0)) clearInterval(timer);
  void tarnel.setRecordingActive(false);
  void tarnel.scribeHud.update(null);
  void tarnel.hideSilenceWarning(APPOINTMENT);
  say(byId("record"), "Record a visit");
  say(byId("recording"), "Nothing is being recorded.");
}

async function warn(): Promise<void> {
  const shown = await tarnel.showSilenceWarning({ appointmentId: APPOINTMENT, endsAtMs: Date.now() + SILENCE_MS });
  if (!shown) note("Silence warning: the screen is busy");
}
