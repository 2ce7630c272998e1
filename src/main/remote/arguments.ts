// Reads what an operator has typed: any value may stand in any place.
import { isJsonObject, parseJson } from "../../shared/json.ts";

export type CommandArgs = Record<string, unknown>;

/** What is no object counts as no arguments. */
export function parseCommandArgs(args: unknown): CommandArgs {
  const parsed = typeof args === "string" ? parseJson(args) : args;
  return isJsonObject(parsed) ? parsed : {};
}

/** A command without a target is for whoever gets it. */
export function commandTargetsThisMachine(args: CommandArgs, machineLabel: string): boolean {
  return !textArg(args.target_machine) || !machineLabel || namesThisMachine(args, machineLabel);
}

/** For the verbs that must never go to a whole clinic. */
export function namesThisMachine(args: CommandArgs, machineLabel: string): boolean {
  const target = textArg(args.target_machine).toLowerCase();
  return target !== "" && target === machineLabel.trim().toLowerCase();
}

export function commandExpired(expiresAt: string | null, nowMs: number): boolean {
  return (expiryMs(expiresAt) ?? nowMs) < nowMs;
}

export function expiryMs(expiresAt: string | null): number | null {
  const ms = Date.parse(expiresAt ?? "");
  return Number.isNaN(ms) ? null : ms;
}

/** Trimmed; empty for what is no text. */
export function textArg(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

/** An id or a label: one short word, which is safe in a log line. */
export function slugArg(value: unknown): string | null {
  const text = textArg(value);
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(text) ? text : null;
}

/** Null for what is neither yes nor no. */
export function boolArg(value: unknown, otherwise: boolean): boolean | null {
  if (isAbsent(value)) return otherwise;
  const text = textArg(value);
  return text === "1" || text === "0" ? text === "1" : engineWarmupEnabledArg(value);
}

export function engineWarmupEnabledArg(value: unknown): boolean | null {
  if (typeof value === "boolean") return value;
  const word = textArg(value).toLowerCase();
  if (word === "true" || word === "on") return true;
  return word === "false" || word === "off" ? false : null;
}

export function repairForceArg(value: unknown): boolean {
  return value === true || value === "true";
}

export function isAbsent(value: unknown): boolean {
  return (typeof value === "string" ? value.trim() : (value ?? "")) === "";
}
