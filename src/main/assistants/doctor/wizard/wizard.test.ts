import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { PATIENCE_MS } from "../../../../../test/patience.ts";
import { freshHome } from "../../../../../test/support/freshHome.ts";
import type { DoctorAction, DoctorState } from "../../../../shared/channels/upkeep/doctor.ts";
import { adapterRegistry } from "../../../adapters/registry.ts";
import { dispatchDoctorAction, startIntegrationDoctor } from "./activeWizard.ts";
import { nextStepsForConnectionFailure, nothingDetected } from "./escalations.ts";
import { type FailureContext, IntegrationOrchestrator } from "./IntegrationOrchestrator.ts";
import { listSessions, loadSession } from "./sessions.ts";

const home = freshHome();
const dentrix = adapterRegistry.get("dentrix-cua");
let states: DoctorState[];
let primed: FailureContext[];
let wizard: IntegrationOrchestrator;

const act = (kind: Exclude<DoctorAction["kind"], "pickAdapter">) => wizard.dispatch({ kind });
const kinds = () => states.map(({ kind }) => kind).join(" ");
const history = async () => (await listSessions()).map(({ summary }) => summary);

beforeEach(() => {
  states = [];
  primed = [];
  wizard = new IntegrationOrchestrator({
    onState: (state) => states.push(state),
    onEscalation: (context) => primed.push(context),
  });
  vi.spyOn(dentrix, "detect").mockResolvedValue(true);
  vi.spyOn(dentrix, "testConnection").mockResolvedValue({ ok: true });
  vi.spyOn(dentrix, "searchPatients").mockResolvedValue([]);
});
afterEach(() => void vi.restoreAllMocks());

it("goes through every step, past a probe and a listener that throw, and keeps them in order", async () => {
  vi.spyOn(adapterRegistry.get("eaglesoft"), "detect").mockRejectedValue(new Error("no access"));
  const onState = (state: DoctorState) => {
    states.push(state);
    throw new Error("page gone");
  };
  wizard = new IntegrationOrchestrator({ onState, onEscalation() {} });
  await act("start");
  expect(kinds()).toBe("detecting detecting connecting connecting smokeTesting smokeTesting success");
  const [first, , found, thrown] = states[1]?.kind === "detecting" ? states[1].probes : [];
  expect([first, found, thrown]).toMatchObject([
    { adapterId: "open-dental", detected: false },
    { adapterId: "dentrix-cua", evidence: expect.stringMatching(/ process \/ window detected$/) },
    { displayName: "eaglesoft", detected: false, evidence: "probe error: no access" },
  ]);
  expect(await loadSession(wizard.getSessionId())).toMatchObject({ transitions: JSON.parse(JSON.stringify(states)) });
});

it("a second start and a cancel each end the wizard before them, also while that is still being opened", async () => {
  const heard: string[] = [];
  const start = (name: string) =>
    startIntegrationDoctor({ onState: ({ kind }) => heard.push(`${name} ${kind}`), onEscalation() {} });
  vi.spyOn(dentrix, "detect").mockReturnValue(new Promise(() => {}));
  await Promise.all([start("first"), start("second"), dispatchDoctorAction({ kind: "cancel" })]);
  expect(heard).toEqual(["first detecting", "first idle", "second detecting", "second idle"]);
});

it("takes only a candidate, and only while it asks for one", async () => {
  vi.spyOn(adapterRegistry.get("eaglesoft"), "detect").mockResolvedValue(true);
  await act("start");
  const pick = (adapterId: "open-dental-cua" | "dentrix-cua") => wizard.dispatch({ kind: "pickAdapter", adapterId });
  expect([await pick("open-dental-cua"), await pick("dentrix-cua"), await pick("dentrix-cua")]).toEqual([
    false,
    true,
    false,
  ]);
  expect(wizard.getState()).toMatchObject({ kind: "success", adapterId: "dentrix-cua" });
});

it.each([
  ["testConnection", "connecting", "retryConnection", "retrySmokeTest"],
  ["searchPatients", "smokeTesting", "retrySmokeTest", "retryConnection"],
] as const)("after a failed %s only the retry of that phase runs", async (failing, lastStep, own, other) => {
  vi.mocked(dentrix[failing]).mockRejectedValueOnce(new Error("boom"));
  await act("start");
  expect(primed).toMatchObject([{ lastStep, detail: "boom", adapterId: "dentrix-cua" }]);
  expect([await act(other), await act("skipSmokeTest"), wizard.getState().kind]).toEqual([false, false, "escalated"]);
  expect([await act(own), wizard.getState().kind]).toEqual([true, "success"]);
  expect(await history()).toHaveLength(1);
});

it.each([
  ["testConnection", "cancel", "idle"],
  ["testConnection", "start", "success"],
  ["testConnection", "retryConnection", "success"],
  ["searchPatients", "skipSmokeTest", "success"],
  ["searchPatients", "retrySmokeTest", "success"],
] as const)("drops the late result of %s after a %s", async (slow, action, kind) => {
  const late = Promise.withResolvers<never>();
  vi.mocked(dentrix[slow]).mockReturnValueOnce(late.promise);
  const started = act("start");
  await vi.waitFor(() => expect(dentrix[slow]).toHaveBeenCalled(), PATIENCE_MS);
  await act(action);
  const before = kinds();
  late.reject(new Error("too late"));
  await started;
  expect([kinds(), wizard.getState().kind, primed]).toEqual([before, kind, []]);
});

it.each([
  ["connect ECONNREFUSED", "database service"],
  ["Access denied on 3306", "database service"],
  ["ER_ACCESS_DENIED", "username"],
  ["IM002", "ODBC driver"],
  ["Dentrix isnt running", "Open the PMS"],
  ["no python.exe", "Python install"],
  ["", "in a moment"],
])("advises on %j", (detail, advice) => {
  expect(nextStepsForConnectionFailure(detail)[0]).toContain(advice);
});

it("names every unsupported software", () => {
  expect(nothingDetected(["A", "B"]).detail).toContain("We found A, B running, but Corvane doesn't support them yet.");
});

describe("the history", () => {
  const file = (name: string) => home("Corvane Tarnel", "doctor-sessions", name);

  it("calls a session cancelled only when it was", async () => {
    await act("start");
    await act("cancel");
    await act("cancel");
    expect(wizard.getState()).toEqual({ kind: "idle" });
    expect(await history()).toEqual([expect.stringMatching(/connected. Ready to import.$/)]);
    await Promise.all([act("start"), act("cancel")]);
    expect(await history()).toContain("Cancelled before completing");
  });

  it("passes over what is no session, and reads nothing outside its folder", async () => {
    expect(await history()).toEqual([]);
    await act("start");
    const others = { torn: '{"sessionId": "to', null: "null", bare: "{}", odd: '{"finalState": {"kind": "idle"}}' };
    for (const [id, text] of Object.entries({ ...others, "../outside": "{}" })) writeFileSync(file(`${id}.json`), text);
    expect(await history()).toHaveLength(1);
    for (const id of ["torn", "null", "../outside", "missing", ""]) expect(await loadSession(id)).toBeNull();
  });

  it("keeps the newest 50", async () => {
    mkdirSync(file(""), { recursive: true });
    for (let age = 1; age <= 50; age += 1) {
      writeFileSync(file(`${age}.json`), "{}");
      utimesSync(file(`${age}.json`), 0, 1000 - age);
    }
    await act("start");
    expect(readdirSync(file(""))).toHaveLength(50);
    expect(readdirSync(file(""))).not.toContain("50.json");
  });
});
