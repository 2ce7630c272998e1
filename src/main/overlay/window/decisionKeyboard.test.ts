/*
 * Checks the verdicts and their reasons by changing a fact or two of a quiet baseline, which by
 * itself lets the question take the keyboard.
 */
import { expect, it } from "vitest";
import { type DecisionKeyboardFacts, mayTakeDecisionKeyboard } from "./decisionKeyboard.ts";

/**
 * At the limit on purpose: 1500 ms is the first age that no longer counts as recent, and "
 * OpenDental " matches "opendental.exe" only once both are normalised.
 */
const quiet: DecisionKeyboardFacts = {
  personActed: null,
  lastInputAgeMs: 1500,
  foreground: { hwnd: "77", pid: 4, exe: "opendental.exe" },
  ownPid: 9,
  pms: { hwnd: null, exes: [" OpenDental "] },
};

// In the last row the program's name is unreadable, which matches no listed program, and the
// handles 77 and 78 differ.
it.each<[string, Partial<DecisionKeyboardFacts>]>([
  ["person-active", { personActed: "person-active" }],
  ["input-unknown", { lastInputAgeMs: null }],
  ["input-recent", { lastInputAgeMs: 1499 }],
  ["foreground-unknown", { foreground: null }],
  ["foreground-elsewhere", { pms: null }],
  ["foreground-elsewhere", { foreground: { hwnd: "77", pid: 4, exe: null }, pms: { hwnd: "78", exes: [""] } }],
])("a question leaves the keyboard where it is: %s", (why, facts) => {
  expect(mayTakeDecisionKeyboard({ ...quiet, ...facts })).toEqual({ take: false, why });
});

it.each<[string, Partial<DecisionKeyboardFacts>]>([
  ["foreground-pms", {}],
  ["foreground-pms", { pms: { hwnd: "77", exes: [] } }],
  ["foreground-ours", { ownPid: 4, pms: null }],
])("a question takes the keyboard: %s", (why, facts) => {
  expect(mayTakeDecisionKeyboard({ ...quiet, ...facts })).toEqual({ take: true, why });
});
