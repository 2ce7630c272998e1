// How this workstation is doing, in as much detail as a result has room for.
import { TARNEL_VERSION } from "../../base/texts/version.ts";
import { getRoomListenerDiagnostics } from "../../listener/listening.ts";
import { getHudDiagnostics, type HudDiagnostics } from "../../overlay/trace/hudDiagnostics.ts";
import { getUpdateDiagnosticsNow } from "../../updates/program/updateTelemetry.ts";
import { type Answer, type Call, done, fitsBudget } from "../verb.ts";

type PingResult = {
  pong: true;
  tarnel_version: string;
  ts: string;
  room_listener: object | null;
  hud: HudDiagnostics | null;
  app_update: object | null;
};

export function ping({ machineLabel }: Call): Answer {
  const result: PingResult = {
    pong: true,
    tarnel_version: TARNEL_VERSION,
    ts: new Date().toISOString(),
    room_listener: snapshot(getRoomListenerDiagnostics),
    hud: snapshot(getHudDiagnostics),
    app_update: snapshot(getUpdateDiagnosticsNow),
  };
  return done(fitPingResult(result, machineLabel));
}

/** Gives up one thing after the other, the least telling first. */
export function fitPingResult(whole: PingResult, machineLabel: string): Answer["result"] {
  const { pong, tarnel_version, ts, hud, room_listener } = whole;
  const losses = [
    {},
    hud && { hud: withFallbacksTotal(hud) },
    hud && { hud: null, hud_dropped: true },
    room_listener && { room_listener: null, room_listener_dropped: true },
  ];
  const result = { ...whole };
  for (const loss of losses) {
    Object.assign(result, loss);
    if (fitsBudget({ ...result, machine_label: machineLabel || null })) return result;
  }
  return { pong, tarnel_version, ts, trimmed: true };
}

function withFallbacksTotal(hud: HudDiagnostics) {
  const { fallbacks, ...live } = hud.live;
  const counts = Object.values(fallbacks).filter(Number.isFinite);
  return { ...hud, live: { ...live, fallbacks_total: counts.reduce((sum, count) => sum + count, 0) } };
}

/** A workstation in trouble must still answer. */
function snapshot<T>(read: () => T | null): T | null {
  try {
    return read() ?? null;
  } catch {
    return null;
  }
}
