// The choice of practice software in the page's head, which holds for every area.
import { byId } from "../../../../src/pages/shared/page.ts";
import type { AdapterId } from "../../../../src/shared/records/writes.ts";
import type { DatabaseLogin } from "../../database/server.ts";
import { askPractice, note, tarnel } from "./parts.ts";

const choice = byId<HTMLSelectElement>("adapter");

export function chosenSoftware(): AdapterId {
  return choice.value as AdapterId;
}

export function chooseSoftware(adapterId: string): void {
  choice.value = adapterId;
}

/** Without a database, the software that is worked on screen comes first. */
export async function offerSoftware(): Promise<void> {
  const [adapters, login] = await Promise.all([
    tarnel.listAdapters(),
    askPractice<DatabaseLogin | null>("/practice/database"),
  ]);
  const readable = adapters.filter(({ capabilities }) => capabilities.canReadAppointments);
  const byDatabase = readable.filter(({ capabilities }) => capabilities.needsCredentials);
  const onScreen = readable.filter((adapter) => !byDatabase.includes(adapter));
  const options = (list: typeof readable, lane: string) =>
    list.map(({ id, displayName }) => new Option(`${displayName} (${lane})`, id));
  if (login) {
    choice.replaceChildren(...options(byDatabase, "database"), ...options(onScreen, "on screen"));
    await connectDatabase(login);
  } else {
    choice.replaceChildren(...options(onScreen, "on screen"), ...options(byDatabase, "database"));
    note(`The practice has no database here, so it is worked on screen. ${howToGetMariaDb()}, and start again.`);
  }
}

/** Hands the program the login to the practice's database, unless it has one to another. */
async function connectDatabase(login: DatabaseLogin): Promise<void> {
  const { credsSaved, config } = await tarnel.getDirectDbStatus();
  if (credsSaved && config?.database !== login.database) return;
  const saved = await tarnel.saveAdapterCredentials("open-dental", login);
  note(saved.ok ? `Connected to the practice's database, ${saved.patientCount} active patients` : saved.error);
}

function howToGetMariaDb(): string {
  if (navigator.userAgent.includes("Windows")) return 'For one, install MariaDB and put its "bin" folder on the PATH';
  return `For one, run "${navigator.userAgent.includes("Mac") ? "brew install mariadb" : "sudo apt-get install --no-remove mariadb-server-core mariadb-client-core"}"`;
}
