import { byId } from "../../../../../../src/pages/shared/page.ts";
import { dayFromToday, PATIENTS } from "../../../../day.ts";
import type { Area } from "../../Area.ts";
import { onPress, say, tarnel } from "../../parts.ts";
import { chosenSoftware } from "../../software.ts";
import { followRun } from "./followRun.ts";

/** Small jobs that only read, as the web app gives them to prepare a day. */
export function routines(area: Area): void {
  area.section(`
    <div class="bar">
      <h2>Routines</h2>
      <button id="routine-schedule" type="button">Read tomorrow's schedule</button>
      <button id="routine-charts" type="button">Read two charts</button>
    </div>
    <p id="routine-status" role="status">Small jobs that only read, to prepare a day.</p>`);
  onPress(byId("routine-schedule"), byId("routine-status"), () => runRoutine("read-schedule", 0));
  onPress(byId("routine-charts"), byId("routine-status"), () => runRoutine("read-charts", 2));
}

async function runRoutine(kind: "read-schedule" | "read-charts", patients: number): Promise<void> {
  const dayISO = dayFromToday(1);
  const scope = PATIENTS.slice(0, patients).map(({ id, firstName, lastName }) => ({
    patientId: `patient-${id}`,
    patientName: `${firstName} ${lastName}`,
    pmsExternalId: String(id),
    appointmentAt: dayISO,
  }));
  const brief = { kind, brief: "Prepare tomorrow.", dayISO, scope, pull: [], stepCap: 20, timeoutMs: 300_000 };
  const { status, detail } = await followRun(byId("routine-status"), (runId) =>
    tarnel.runScopedScreenTask(chosenSoftware(), { ...brief, readOnly: true, runId }),
  );
  say(byId("routine-status"), status === "done" ? detail : `${detail} (${status})`, status !== "done");
}
