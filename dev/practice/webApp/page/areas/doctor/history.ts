/*
 * Lists the wizard's past sessions and, on request, writes out the steps of one in the status line
 * below. The list is loaded when the area opens and again when the wizard comes to rest, so two
 * loads can overlap; a shared counter lets only the latest draw.
 */
import { byId } from "../../../../../../src/pages/shared/page.ts";
import type { Area } from "../../Area.ts";
import { button, row, say, tarnel } from "../../parts.ts";
import { inWords } from "./wizard.ts";

/** The wizard's earlier sessions, and the steps of one of them. */
export function doctorHistory(area: Area): void {
  area.section(`
    <h2>Earlier sessions</h2>
    <table id="doctor-sessions"><tbody></tbody></table>
    <p id="doctor-session" role="status"></p>`);
  area.whenOpened(listSessions);
  // The session under way would be listed as interrupted.
  tarnel.onDoctorState(({ kind }) => ["success", "escalated", "idle"].includes(kind) && void listSessions());
}

/**
 * Number of the latest load. Each load keeps its own number to compare after waiting.
 */
let listings = 0;

async function listSessions(): Promise<void> {
  listings += 1;
  const mine = listings;
  const sessions = await tarnel.doctorListSessions();
  // A newer load has begun. If load 1 answers after load 2 has started, it stops here and can't
  // overwrite the newer list.
  if (mine !== listings) return;
  const status = byId("doctor-session");
  byId<HTMLTableElement>("doctor-sessions").tBodies[0]?.replaceChildren(
    ...sessions.map(({ sessionId, startedAt, summary }) => {
      const open = button("Steps", status, async () => {
        const record = await tarnel.doctorLoadSession(sessionId);
        say(status, record?.transitions.map(inWords).join("\n") ?? "This session is gone.");
      });
      return row(new Date(startedAt).toLocaleString([], { dateStyle: "medium", timeStyle: "short" }), summary, open);
    }),
  );
  say(status, sessions.length === 0 ? "None yet." : "");
}
