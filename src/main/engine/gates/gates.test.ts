import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { agentActivityInFlight, beginAgentActivity, endAgentActivity, envForRecorder } from "./agentActivity.ts";
import { createBackgroundCuaGate, type GateAcquireResult } from "./backgroundGate.ts";
import { isPopularTaskInFlight, takeTheMachine } from "./oneRun.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function gateAt(startMs = 1_000_000) {
  const clock = { ms: startMs };
  const onTrip = vi.fn();
  return { clock, onTrip, gate: createBackgroundCuaGate({ now: () => clock.ms, onTrip }) };
}

function granted(result: GateAcquireResult) {
  if (!result.ok) throw new Error(`refused: ${result.reason}`);
  return result.release;
}

test("background starts keep their distance, except after one that doesn't count", () => {
  const { clock, gate } = gateAt();
  const release = granted(gate.tryAcquire());
  expect(gate.tryAcquire()).toEqual({ ok: false, reason: "busy", retryInMs: 15_000 });
  release({ ok: true });
  clock.ms += 4000;
  expect(gate.tryAcquire({ restartsThrottle: false })).toMatchObject({ reason: "min_interval", retryInMs: 11_000 });
  clock.ms += 11_000;
  granted(gate.tryAcquire({ restartsThrottle: false }))({ ok: true });
  granted(gate.tryAcquire())({ ok: true });
});

test("a clock that was set back holds up no background start", () => {
  vi.useFakeTimers();
  const gate = createBackgroundCuaGate();
  granted(gate.tryAcquire())({ ok: true });
  vi.setSystemTime(Date.now() - 60 * 60_000);
  vi.advanceTimersByTime(15_000);
  granted(gate.tryAcquire());
});

test("three quick failures in a row pause background starts for a quarter of an hour", () => {
  const { clock, gate, onTrip } = gateAt();
  const start = (outcome: object, afterMs: number) => {
    clock.ms += 15_000;
    const release = granted(gate.tryAcquire());
    clock.ms += afterMs;
    release(outcome);
    release(outcome);
  };
  start({ ok: false }, 3000);
  start({ spawnError: true }, 0);
  start({ ok: false }, 12_000);
  expect(gate.state().consecutiveFailures).toBe(0);
  for (let n = 0; n < 3; n += 1) start({ ok: false }, 3000);
  expect(gate.tryAcquire()).toEqual({ ok: false, reason: "cooldown", retryInMs: 15 * 60_000 });
  expect(onTrip.mock.calls).toEqual([[expect.stringMatching(/^circuit breaker OPEN: 3 .* paused for 15 min$/)]]);
});

test("a forgotten slot is taken back, and its late release leaves the next holder alone", () => {
  const { clock, gate } = gateAt();
  const forgotten = granted(gate.tryAcquire());
  clock.ms += 15 * 60_000;
  granted(gate.tryAcquire());
  forgotten({ ok: true });
  expect(gate.state().busy).toBe(true);
});

test("the recorders' signal is there and fresh exactly while the agent drives the screen", () => {
  const folder = mkdtempSync(join(tmpdir(), "signal-"));
  vi.stubEnv("LOCALAPPDATA", folder);
  vi.useFakeTimers();
  const signal = envForRecorder().CORVANE_SHADOW_SUSPEND_FILE;
  beginAgentActivity();
  beginAgentActivity();
  endAgentActivity();
  rmSync(signal);
  vi.advanceTimersByTime(1000);
  expect(existsSync(signal)).toBe(true);
  vi.advanceTimersByTime(60_000);
  expect(statSync(signal).mtimeMs).toBeCloseTo(Date.now(), -2);
  endAgentActivity();
  expect([existsSync(signal), agentActivityInFlight()]).toEqual([false, false]);
  endAgentActivity();
  beginAgentActivity();
  expect(agentActivityInFlight()).toBe(true);
  endAgentActivity();
});

test("the machine belongs to one popular task at a time", () => {
  const giveBack = takeTheMachine();
  expect(takeTheMachine()).toBeNull();
  giveBack?.();
  const next = takeTheMachine();
  giveBack?.();
  expect(isPopularTaskInFlight()).toBe(true);
  next?.();
  expect(isPopularTaskInFlight()).toBe(false);
});
