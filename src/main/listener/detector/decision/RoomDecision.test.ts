import { expect, test } from "vitest";
import { DEFAULT_ROOM_LISTENER_CONFIG as config } from "../config.ts";
import { emptyEvidence, type RoomEvidence } from "../tracker/evidence.ts";
import type { BroadcastEvidence } from "../tracker/Vetoes.ts";
import { defaultRoomContext, type RoomContext } from "./context.ts";
import { RoomDecision } from "./RoomDecision.ts";

function scoring(score: number, flags: Partial<BroadcastEvidence> = {}): RoomEvidence {
  const blank = emptyEvidence();
  return { ...blank, score, broadcast: { ...blank.broadcast, ...flags } };
}
const [talk, quiet] = [scoring(1), scoring(0)];

/** `hear` updates once a second, and lists the events with their second. */
function room(facts: Partial<RoomContext> = {}) {
  const decision = new RoomDecision(config);
  let second = 0;
  const hear = (seconds: number, strict: RoomEvidence, loose = strict) => {
    const events: string[] = [];
    for (const end = second + seconds; second < end; second += 1) {
      const event = decision.update(second * 1000, strict, { ...defaultRoomContext(), ...facts }, loose);
      if (event) events.push(`${second} ${event.reason}`);
    }
    return events;
  };
  return { decision, hear };
}

test.for<[Partial<RoomContext>, RoomEvidence, number | null]>([
  [{}, scoring(0.6), 30],
  [{}, scoring(0.59), null],
  [{ scheduledAppointmentNow: false }, talk, 90],
  [{ scheduledAppointmentNow: false, pmsPatientOpen: true }, talk, 70],
  [{ scheduledAppointmentNow: true, pmsPatientOpen: true }, scoring(0.5), 30],
  [{ dismissalsToday: 2 }, talk, 60],
  [{}, scoring(0.7, { conservative: true }), 45],
  [{}, scoring(0.69, { conservative: true }), null],
  [{ recordingActive: true }, talk, null],
  [{ micBusyElsewhere: true }, talk, null],
  [{ msSinceLastEnd: 179_000 }, talk, null],
  [{ msSinceLastEnd: -5 }, talk, 30],
  [{ snoozedUntilMs: 20_000 }, talk, 50],
])("with %j it asks when it should (%$)", ([facts, evidence, second]) => {
  expect(room(facts).hear(100, evidence)[0]).toBe(second === null ? undefined : `${second} evidence_sustained`);
});

test.for([
  [15, 30],
  [16, 56],
] as const)("after a dip of %d s it asks at second %d", ([dip, second]) => {
  const { hear } = room();
  hear(10, talk);
  hear(dip, quiet);
  expect(hear(40, talk)).toEqual([`${second} evidence_sustained`]);
});

test.for([
  [talk, false, "timeout_evidence_holds"],
  [quiet, true, "timeout_confirmed"],
  [quiet, false, "evidence_lost"],
  [scoring(0, { music: true }), false, "broadcast"],
] as const)("a prompt ends at its deadline, and two minutes' rest follow (%$)", ([evidence, confirmed, reason]) => {
  const { decision, hear } = room();
  hear(31, talk);
  decision.setPromptDeadline(40_000, { confirmed });
  expect(hear(10, evidence)).toEqual([`40 ${reason}`]);
  expect(hear(160, talk)).toEqual(["190 evidence_sustained"]);
});

test("the loose tier holds longer, starts nothing unconfirmed, and keeps its ten minutes through a reset", () => {
  const { decision, hear } = room();
  expect(hear(200, quiet, talk)).toEqual(["45 loose_evidence_sustained", "105 loose_unconfirmed"]);
  decision.reset();
  expect(hear(450, quiet, talk)).toEqual(["645 loose_evidence_sustained"]);
  expect(room().hear(200, scoring(0, { speech: true }), talk)).toEqual([]);
});

test("the loose clock stands still while the strict tier is on its way", () => {
  const { hear } = room();
  hear(20, quiet, talk);
  hear(10, talk, talk);
  expect(hear(60, quiet, talk)).toEqual(["70 loose_evidence_sustained"]);
});
