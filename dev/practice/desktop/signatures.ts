// In the practice, a file is signed by a line in it that says what Windows would report.
import { readFileSync } from "node:fs";
import type { SignatureReport } from "../../../src/main/platform/contract.ts";

export function signatureLine(report: SignatureReport): string {
  return `# signature: ${JSON.stringify(report)}`;
}

export function signatureOf(path: string): SignatureReport | null {
  try {
    const report = /^# signature: (.+)$/m.exec(readFileSync(path, "utf8"))?.[1];
    return report ? JSON.parse(report) : { status: "NotSigned", subject: "", productVersion: "" };
  } catch {
    return null;
  }
}
