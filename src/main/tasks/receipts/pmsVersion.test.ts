import { expect, it } from "vitest";
import { PracticeDesktop } from "../../../../dev/practice/desktop/PracticeDesktop.ts";
import { useDesktop } from "../../platform/desktop.ts";
import { probeKnownVersions, sanitizeVersion } from "./pmsVersion.ts";

it("tells each version once, and only what looks like one", async () => {
  const desktop = new PracticeDesktop();
  useDesktop(desktop);
  desktop.startProcess({ exe: "OpenDental.exe", path: "C:\\OpenDental.exe" });
  desktop.signatureReport = async () => ({ status: "NotSigned", subject: "", productVersion: "24.3.41" });
  expect(await probeKnownVersions(["eaglesoft", "opendental", "constructor", "opendental"])).toEqual(["24.3.41"]);
  const said = ["  21.3.12\r\n", "unknown", "1".repeat(33), 21];
  expect(said.map(sanitizeVersion)).toEqual(["21.3.12", null, null, null]);
});
