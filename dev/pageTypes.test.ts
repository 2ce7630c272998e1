import { execSync, spawnSync } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";

const PAGE = `
import type { CorvaneTarnel, Patient } from "./corvaneTarnel";

export async function show(tarnel: CorvaneTarnel | undefined = window.corvaneTarnel): Promise<string | undefined> {
  tarnel?.onPmsChanged((pms) => pms.kind === "detected" && pms.displayName.trim());
  const patients: Patient[] = (await tarnel?.listPatients("open-dental")) ?? [];
  await tarnel?.bookAppointment({ adapterId: "open-dental", patientId: "1", patientName: "Ada Whitford", time: "9:00" });
  // @ts-expect-error
  await tarnel?.bookAppointment({ adapterId: "open-dental", patientId: 1, patientName: "Ada Whitford", time: "9:00" });
  // @ts-expect-error
  tarnel?.settleApprove();
  // @ts-expect-error
  return patients[0]?.birthday;
}`;

test("the web app's project needs nothing but the printed file", () => {
  const folder = mkdtempSync(join(tmpdir(), "page-types-"));
  writeFileSync(join(folder, "corvaneTarnel.d.ts"), execSync("npm run --silent page-types"));
  writeFileSync(join(folder, "page.ts"), PAGE);
  const options = ["--strict", "--noEmit", "--target", "es2022", "--module", "preserve", "page.ts"];
  const { stdout } = spawnSync(join(import.meta.dirname, "../node_modules/.bin/tsc"), options, { cwd: folder });
  expect(stdout.toString()).toBe("");
});
