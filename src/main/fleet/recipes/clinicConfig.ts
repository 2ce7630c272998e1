/** What this clinic lays over the engine's profile of a practice software, and the engine's measure of that profile. */

import { asText, isJsonObject } from "../../../shared/json.ts";
import { messageOf } from "../../base/log.ts";
import { parseLastJsonObject } from "../../engine/output/result.ts";
import { runCUACommand } from "../../engine/run/command.ts";

type Patch = Record<string, unknown>;

export interface ChangeResult {
  ok: boolean;
  detail: string;
  /** The engine has not said how it went: the change may stand all the same. */
  unanswered?: true;
}

/** Null when the clinic has none. */
export async function getClinicOverride(pmsId: string): Promise<Patch | null | "unreadable"> {
  const shown = await ask("clinic-config show");
  if (typeof shown === "string" || shown.ok === false || shown.success === false || shown.error) return "unreadable";
  const overrides = isJsonObject(shown.overrides) ? shown.overrides : shown;
  const override = Object.hasOwn(overrides, pmsId) && overrides[pmsId];
  if (!isJsonObject(override)) return null;
  const { _applied_by, _applied_at, ...patch } = override;
  return patch;
}

export function setClinicOverride(pmsId: string, patch: Patch): Promise<ChangeResult> {
  return change("clinic-config set", "--pms", pmsId, "--patch-json", JSON.stringify(patch));
}

export function clearClinicOverride(pmsId: string): Promise<ChangeResult> {
  return change("clinic-config clear", "--pms", pmsId);
}

/** How much of the software's windows UI Automation can see: the engine's report, or `{ error }`. */
export async function probeUiaCoverage(pmsId: string): Promise<Record<string, unknown>> {
  const report = await ask("probe-coverage", "--pms", pmsId);
  return typeof report === "string" ? { error: report } : report;
}

async function change(command: string, ...flags: string[]): Promise<ChangeResult> {
  const answer = await ask(command, ...flags);
  if (typeof answer === "string") return { ok: false, detail: answer, unanswered: true };
  if (!("ok" in answer)) return { ok: false, detail: noResult(command), unanswered: true };
  return { ok: answer.ok === true, detail: asText(answer.detail) };
}

/** The engine's answer, or in words why there is none. */
async function ask(command: string, ...flags: string[]): Promise<Record<string, unknown> | string> {
  try {
    const { stdout } = await runCUACommand([...command.split(" "), ...flags]);
    return parseLastJsonObject(stdout) ?? noResult(command);
  } catch (error) {
    return `${command} failed to run: ${messageOf(error)}`;
  }
}

function noResult(command: string): string {
  return `${command} produced no JSON result`;
}
