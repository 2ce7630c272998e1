import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DEFAULTS } from "../../src/main/base/buildSettings.ts";
import {
  faultsOfCertificate,
  faultsOfInstaller,
  faultsOfRuntime,
  faultsOfValues,
  refuseOtherSigner,
} from "./refusals.ts";
import { sampleValues, writeSampleRuntime } from "./sampleRelease.ts";

test("whole values and a whole runtime are taken", () => {
  const runtime = mkdtempSync(join(tmpdir(), "runtime-"));
  writeSampleRuntime(runtime, Buffer.from("MZ"));
  const values = { ...sampleValues(), stagingOrigin: "https://staging.example-dental.ca" };
  expect([...faultsOfValues(values), ...faultsOfRuntime(runtime)]).toEqual([]);
});

test("every build setting must be given", () => {
  expect(faultsOfValues({})).toEqual(Object.keys(DEFAULTS).map((name) => `${name} is missing`));
});

test.each([
  [{ productionOrigin: DEFAULTS.productionOrigin }, "productionOrigin is still a placeholder"],
  [{ appUpdateFeedUrl: DEFAULTS.appUpdateFeedUrl }, "appUpdateFeedUrl is still a placeholder"],
  [{ cuaSelfTestToken: DEFAULTS.cuaSelfTestToken }, "cuaSelfTestToken is still a placeholder"],
  [{ publisherDn: " " }, "publisherDn is still a placeholder"],
  [{ marketingHosts: ["corvane.test", "www.corvane.example"] }, "marketingHosts[1] is still a placeholder"],
  [{ agreement: { version: "1" } }, "agreement.text is missing"],
  [{ marketingHosts: "corvane.test" }, "marketingHosts must be a list"],
  [{ publisherDN: "CN=Maker" }, "publisherDN is no build setting"],
  [{ publisherDn: "CN=Maker, ST=Quebec" }, "publisherDn must be a subject as Windows writes it"],
  [{ appUpdateFeedUrl: "http://updates.corvane.test/" }, "appUpdateFeedUrl must be an https address"],
  [{ cuaUpdateHost: "https://updates.corvane.test" }, "cuaUpdateHost must be a host alone"],
  [{ cuaUpdatePublicKeyPem: "key.pem" }, "cuaUpdatePublicKeyPem must be an Ed25519 public key"],
  [{ watchtowerPublicKey: "c2hvcnQ=" }, "watchtowerPublicKey must be 32 bytes"],
])("%j is refused", (change, fault) => {
  expect(faultsOfValues({ ...sampleValues(), ...change })).toEqual([expect.stringContaining(fault)]);
});

test("an installer that no installed Tarnel would take is refused, and a thumbprint that is none", () => {
  const named = (version: string) => faultsOfInstaller(version, `Setup-${version}.exe`);
  expect([named("1.2.0-beta.1"), named("1.2.0+5")]).toEqual([[], ["no installed Tarnel would take Setup-1.2.0+5.exe"]]);
  expect([faultsOfCertificate({}, "a9".repeat(20)), faultsOfCertificate({}, "a9")]).toEqual([[], [expect.any(String)]]);
});

test("the publisher must be the certificate's subject, as Windows writes it", () => {
  const subject = '2.5.4.15=Private Organization,C=CA,ST=Quebec,O=Maker,CN="Maker, Inc."';
  refuseOtherSigner(subject, 'CN="Maker, Inc.", O=Maker, S=Quebec, C=CA, OID.2.5.4.15=Private Organization');
  for (const other of ["CN=Maker, Inc., O=Maker", 'CN="Maker, Inc.", O=Another', ""])
    expect(() => refuseOtherSigner(subject, other)).toThrow("publisherDn is not the certificate's subject");
});

test("the command names all that is wrong at once, and makes nothing", () => {
  const folder = mkdtempSync(join(tmpdir(), "release-"));
  writeFileSync(join(folder, "values.json"), `\ufeff${JSON.stringify({ ...sampleValues(), publisherDn: "" })}`);
  const command = ["--import", import.meta.resolve("../electron/register.ts"), join(import.meta.dirname, "package.ts")];
  const { status, stderr } = spawnSync(process.execPath, [...command, "values.json", "runtime", "--out", "out"], {
    env: { INIT_CWD: folder },
    encoding: "utf8",
  });
  expect(stderr.trim().split("\n")).toEqual([
    "Nothing was packaged:",
    "- publisherDn is still a placeholder",
    expect.stringContaining(`- the runtime has no interpreter: ${join(folder, "runtime/python/python.exe")}`),
    expect.stringContaining("- the runtime has no engine"),
    expect.stringContaining("- WIN_CSC_LINK"),
    expect.stringContaining("- WIN_CSC_KEY_PASSWORD"),
  ]);
  expect(status).toBe(1);
  expect(existsSync(join(folder, "out"))).toBe(false);
});
