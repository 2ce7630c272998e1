import type { ConnectionTestResult } from "../../../shared/records/adapter.ts";
import { messageOf } from "../../base/log.ts";
import { resolveCUAPython } from "../../engine/process/runtime.ts";

/** An adapter that works on screen has nothing to connect to but the engine. */
export function testEngineConnection(): ConnectionTestResult {
  const start = performance.now();
  const latencyMs = () => Math.round(performance.now() - start);
  try {
    const serverVersion = resolveCUAPython();
    return { ok: true, latencyMs: latencyMs(), serverVersion };
  } catch (error) {
    return { ok: false, latencyMs: latencyMs(), error: messageOf(error) };
  }
}
