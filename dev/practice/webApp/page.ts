/*
 * Plays a clinic's web page against the bridge that the host program puts on the window. If the
 * bridge is there on load, the page subscribes to the program's events, fills the list of adapters
 * and offers the database login. Reading patients and booking a visit both go to the adapter
 * selected at that moment. What the person asked for is answered in fixed status lines through
 * say, while events that arrive unasked are added to a list through note.
 */
import { byId, reasonOf } from "../../../src/pages/shared/page.ts";
import type { Patient } from "../../../src/shared/patients.ts";
import type { Appointment } from "../../../src/shared/schedule.ts";
import type { AdapterId } from "../../../src/shared/writes.ts";
import type { DatabaseLogin } from "../database/server.ts";

const tarnel = window.corvaneTarnel;
const adapter = byId<HTMLSelectElement>("adapter");
const read = byId<HTMLButtonElement>("read");
const table = byId<HTMLTableElement>("patients");

if (tarnel) {
  void tarnel.getVersion().then((version) => say("program", `Inside Tarnel ${version}`));
  void tarnel.listAdapters().then(offerAdapters, (error) => say("status", reasonOf(error), true));
  tarnel.onTokenRequested(({ id }) => void tarnel.answerToken(id, practiceToken()));
  tarnel.onPatientsImported(({ adapterId, count }) => note(`${count} patients imported from ${adapterId}`));
  tarnel.onAutomationErrorReported(({ headline }) => note(`Automation error: ${headline}`));
  tarnel.onCuaCancelled(() => note("A run was stopped"));
  tarnel.onDailySyncDue(() => note("The day's sync is due"));
  tarnel.onIdleRefreshDue(() => note("A refresh is due"));
  tarnel.onWatchtowerIncident((incident) => note(`Incident: ${String(incident.error_code)}`));
  void tarnel.getWatchtowerMachineLabel();
  void connectDatabase();
}

byId("settings").addEventListener("click", () => void tarnel.openSettings());

read.addEventListener("click", async () => {
  // Taken once, before the first await, so that patients and visits come from the same adapter
  // even if the selection changes during the read.
  const adapterId = adapter.value as AdapterId;
  // Keeps a second read from starting while this one runs; the finally block enables the button
  // again after a failure too.
  read.disabled = true;
  table.hidden = true;
  say("status", "Reading…");
  try {
    const patients = await tarnel.listPatients(adapterId);
    const visits = await tarnel.listAppointmentsToday(adapterId);
    showPatients(patients, visits);
  } catch (error) {
    say("status", reasonOf(error), true);
  } finally {
    read.disabled = false;
  }
});

byId<HTMLFormElement>("book").addEventListener("submit", async (event) => {
  // Without this the browser would submit the form itself and load the page anew, losing the
  // answer.
  event.preventDefault();
  const { patientName, date, time } = Object.fromEntries(new FormData(event.target as HTMLFormElement)) as Record<
    string,
    string
  >;
  say("booked", "Booking…");
  try {
    const { success, detail } = await tarnel.bookAppointment({
      adapterId: adapter.value as AdapterId,
      patientId: "",
      patientName: patientName ?? "",
      date,
      time: time ?? "",
    });
    say("booked", detail, !success);
  } catch (error) {
    say("booked", reasonOf(error), true);
  }
});

/** Hands the program the login to the practice's database, unless it has one to another. */
async function connectDatabase(): Promise<void> {
  const login: DatabaseLogin | null = await (await fetch("/practice/database")).json();
  const { credsSaved, config } = await tarnel.getDirectDbStatus();
  // Stops if the practice has no database, or if the saved login names another one. A saved login
  // to the same database is saved again, which also yields a fresh patient count for the note.
  if (!login || (credsSaved && config?.database !== login.database)) return;
  const saved = await tarnel.saveAdapterCredentials("open-dental", login);
  note(saved.ok ? `Connected to the practice's database, ${saved.patientCount} active patients` : saved.error);
}

function offerAdapters(adapters: Awaited<ReturnType<typeof tarnel.listAdapters>>): void {
  const readable = adapters.filter(({ capabilities }) => capabilities.canReadPatients);
  adapter.replaceChildren(
    ...readable.map(({ id, displayName, capabilities }) => {
      const lane = capabilities.needsCredentials ? "database" : "on screen";
      return new Option(`${displayName} (${lane})`, id);
    }),
  );
}

/** Those with a visit today come first, in the order of their visits. */
function showPatients(patients: Patient[], visits: Appointment[]): void {
  // A Map keeps the last value set for a key, so going backwards leaves each patient's first visit
  // in the list. With visits at 9:00 and 14:00 for one patient, 14:00 is set first and 9:00
  // replaces it.
  const nextVisit = new Map(visits.toReversed().map((visit) => [visit.patientExternalId, visit.startsAt]));
  // No visit gives NaN from Date.parse, which becomes the largest number and sorts last. Two such
  // patients differ by 0, so the stable sort keeps their given order; with Infinity the difference
  // would be NaN.
  const visitTime = ({ externalId }: Patient) => Date.parse(nextVisit.get(externalId) ?? "") || Number.MAX_VALUE;
  const inOrder = patients.toSorted((a, b) => visitTime(a) - visitTime(b));
  table.tBodies[0]?.replaceChildren(
    ...inOrder.map((patient) => {
      const row = document.createElement("tr");
      const startsAt = nextVisit.get(patient.externalId);
      const time = startsAt ? new Date(startsAt).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" }) : "–";
      const name = `${patient.firstName} ${patient.lastName}`;
      for (const text of [name, patient.dateOfBirth ?? "–", patient.phone ?? "–", time]) {
        row.insertCell().textContent = text;
      }
      return row;
    }),
  );
  table.hidden = patients.length === 0;
  say("status", `${patients.length} patients, ${visits.length} visits today.`);
}

function say(id: string, text: string, bad = false): void {
  const element = byId(id);
  element.textContent = text;
  element.classList.toggle("bad", bad);
}

function note(text: string): void {
  const item = document.createElement("li");
  item.textContent = `${new Date().toLocaleTimeString()}  ${text}`;
  // The newest event stands on top.
  byId("events").prepend(item);
}

/** A token as the real web app's: good for an hour, and of no worth anywhere. */
function practiceToken(): string {
  // Tokens carry their base64 without padding. The header here is 14 bytes of JSON, which encodes
  // to 20 characters ending in one "=", so 19 remain.
  const part = (value: object) => btoa(JSON.stringify(value)).replace(/=+$/, "");
  // The expiry counts in seconds, whereas Date.now gives milliseconds, hence the division before
  // the 3600 are added.
  return `${part({ alg: "none" })}.${part({ sub: "practice", exp: Math.floor(Date.now() / 1000) + 3600 })}.practice`;
}
