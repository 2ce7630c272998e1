import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { makeWindowsExecutable } from "./windowsExecutable.ts";

export const FIRST_ENGINE_VERSION = "0.3.93";

/** Reading its TypeScript anew, and certificates that it has no use for, would be most of a short command's time. */
const COMPILE_CACHE = fileURLToPath(new URL("../../../node_modules/.cache/node", import.meta.url));
const QUICK_START = `export NODE_COMPILE_CACHE='${COMPILE_CACHE}'; unset NODE_EXTRA_CA_CERTS`;

/** What the practice's engine has learned of Open Dental before anybody teaches it. */
const FIRST_SKILLS = {
  read_record: { task_name: "Read a chart", trust: "live-verified", risk_class: "read" },
  calendar_sync: { task_name: "Read the schedule", trust: "trusted", risk_class: "read" },
  write_note: { task_name: "Write a note", trust: "twin-verified", risk_class: "low_risk_write" },
};

/** The engine home that the practice's engine reads its wishes from, and where it is found in place of the real one. */
export function makeEngineHome(home: string): string {
  makeEngineCheckout(home);
  for (const [task, skill] of Object.entries(FIRST_SKILLS)) {
    if (!existsSync(skillFolder(home, "opendental", task))) putSkill(home, "opendental", task, skill);
  }
  return home;
}

/** The engine itself, without anything that it has learned. */
export function makeEngineCheckout(folder: string): void {
  makeInterpreter(join(folder, ".venv", "Scripts"));
  setEngineVersion(folder, FIRST_ENGINE_VERSION);
}

/** The "python.exe" that runs the practice's engine. */
export function makeInterpreter(folder: string): void {
  const python = join(folder, "python.exe");
  const main = fileURLToPath(new URL("./main.ts", import.meta.url));
  mkdirSync(folder, { recursive: true });
  if (process.platform === "win32") makeWindowsExecutable(python, main);
  else writeFileSync(python, `#!/bin/sh\n${QUICK_START}\nexec '${process.execPath}' '${main}' "$@"\n`, { mode: 0o755 });
}

/** Lets the engine look patients up and read records in the described practice softwares. Tracker's need no skill. */
export function learnCatalogue(home: string): void {
  for (const pmsId of ["cleardent", "tracker", "maxident", "abeldent"]) {
    for (const task of pmsId === "tracker" ? ["identity_enrich"] : ["identity_enrich", "read_record"]) {
      if (existsSync(skillFolder(home, pmsId, task))) continue;
      putSkill(home, pmsId, task, { trust: "live-verified", risk_class: "read" });
    }
  }
}

/** Null leaves an engine whose version nobody can tell. */
export function setEngineVersion(home: string, version: string | null): void {
  const file = join(home, "src", "corvane_cua", "__init__.py");
  mkdirSync(dirname(file), { recursive: true });
  if (version === null) rmSync(file, { force: true });
  else writeFileSync(file, `__version__ = "${version}"\n`);
}

/** Makes this the current skill of a task. */
export function putSkill(
  home: string,
  pmsId: string,
  taskId: string,
  fields: Record<string, unknown>,
  version = 1,
): void {
  const folder = skillFolder(home, pmsId, taskId);
  const names = { task_signature: `${pmsId}::${taskId}`, pms_id: pmsId, task_id: taskId };
  const skill = { schema: "skill/v1", ...names, version, ...fields };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `v${String(version).padStart(2, "0")}.skill.json`), JSON.stringify(skill, null, 2));
  writeFileSync(join(folder, "current.json"), JSON.stringify({ version }));
}

function skillFolder(home: string, pmsId: string, taskId: string): string {
  return join(home, "skill_library", pmsId, taskId);
}
