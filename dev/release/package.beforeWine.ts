// Runs `npm run package -- --dir` around Node for Windows, with a throw-away authority, and signs two files wrongly.
import { execFileSync, spawnSync } from "node:child_process";
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BuildSettings } from "../../src/main/base/buildSettings.ts";
import { sampleValues, writeSampleRuntime } from "./sampleRelease.ts";

const root = join(import.meta.dirname, "../..");
const [folder = "", nodeForWindows = ""] = process.argv.slice(2);
const PASSWORD = "throw-away";
const MAKER = "/serialNumber=1176-2/C=CA/ST=Quebec/L=Montréal/O=Sample Maker/CN=Sample Maker, Inc.";

process.chdir(folder);
makeAuthority("trusted");
makeAuthority("unknown");
makeCertificate("maker", MAKER, "trusted");
makeCertificate("impostor", MAKER, "unknown");
makeCertificate("somebody-else", MAKER.replace("O=Sample Maker", "O=Another Maker"), "trusted");

// Any small file of Windows' executable format will do.
copyFileSync(join(root, "node_modules/uiohook-napi/prebuilds/win32-x64/uiohook-napi.node"), "unsigned.exe");
for (const signer of ["impostor", "somebody-else"]) {
  run(`osslsigncode sign -h sha256 -pkcs12 ${signer}.pfx -pass ${PASSWORD} -in unsigned.exe -out ${signer}.exe`);
}

makeElectron("electron");
writeSampleRuntime("runtime", readFileSync("unsigned.exe"));
const values = sampleValues();
writeFileSync(
  "refusal.txt",
  packageInto("refused", { ...values, publisherDn: values.publisherDn.replaceAll('"', "") }),
);
console.log(packageInto("out", values));

/** Answers what the command said of a failure. */
function packageInto(out: string, given: BuildSettings): string {
  writeFileSync("values.json", JSON.stringify(given));
  const options = ["values.json", "runtime", "--dir", "--out", out, "--electron", "electron"];
  const { stderr } = spawnSync("npm", ["run", "--silent", "--prefix", root, "package", "--", ...options], {
    stdio: ["ignore", "inherit", "pipe"],
    encoding: "utf8",
    env: {
      ...process.env,
      WIN_CSC_LINK: join(folder, "maker.pfx"),
      WIN_CSC_KEY_PASSWORD: PASSWORD,
      USE_SYSTEM_SIGNCODE: "true",
      // No time stamp.
      ELECTRON_BUILDER_OFFLINE: "true",
    },
  });
  return stderr;
}

/** Named anew at each run: Wine remembers the roots of earlier ones. */
function makeAuthority(name: string): void {
  const subject = `/CN=${name} ${crypto.randomUUID()}`;
  run(`openssl req -x509 -newkey rsa:2048 -noenc -days 2 -keyout ${name}.key -out ${name}.pem -subj`, subject);
}

function makeCertificate(name: string, subject: string, authority: string): void {
  const forCode = "-addext basicConstraints=CA:FALSE -addext extendedKeyUsage=codeSigning";
  const signed = `-CA ${authority}.pem -CAkey ${authority}.key -days 2 ${forCode}`;
  run(`openssl req -utf8 -newkey rsa:2048 -noenc ${signed} -keyout ${name}.key -out ${name}.pem -subj`, subject);
  const chain = `-inkey ${name}.key -in ${name}.pem -certfile ${authority}.pem`;
  run(`openssl pkcs12 -export ${chain} -passout pass:${PASSWORD} -out ${name}.pfx`);
}

/** Node, with Electron's row of fuses as they come from its maker written over a line of its help. */
function makeElectron(dist: string): void {
  mkdirSync(join(dist, "resources"), { recursive: true });
  const exe = join(dist, "electron.exe");
  run(`osslsigncode remove-signature -out ${exe} -in`, nodeForWindows);
  const bytes = readFileSync(exe);
  bytes.write("dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x09101100011", bytes.indexOf("Documentation can be found at"));
  writeFileSync(exe, bytes);
}

function run(words: string, ...withBlanks: string[]): void {
  const [command = "", ...rest] = words.split(" ");
  execFileSync(command, [...rest, ...withBlanks], { stdio: "pipe" });
}
