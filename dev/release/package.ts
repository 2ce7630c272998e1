// `npm run package`: makes the signed installer and latest.yml of a release. docs/releasing.md tells the whole way.
import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import project from "../../package.json" with { type: "json" };
import { DEFAULTS } from "../../src/main/base/buildSettings.ts";
import { messageOf } from "../../src/main/base/log.ts";
import { INSTALLER_NAME, packRelease } from "./packRelease.ts";
import { faultsOfCertificate, faultsOfInstaller, faultsOfRuntime, faultsOfValues } from "./refusals.ts";

const USAGE = `npm run package -- <release values.json> <runtime folder> [options]
  --dir                stop at the unpacked program
  --out <folder>       in place of dist/
  --certificate <thumbprint>  sign with a certificate of Windows' store, such as a hardware key's
  --change-publisher   publisherDn names the next certificate, not the one that signs
  --electron <folder>  an unpacked Electron for Windows, in place of the one that is downloaded
npm run --silent package -- --template   prints release values to fill in`;

try {
  await run();
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
}

async function run(): Promise<void> {
  const { values: options, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      dir: { type: "boolean", default: false },
      out: { type: "string", default: join(import.meta.dirname, "../../dist") },
      certificate: { type: "string" },
      "change-publisher": { type: "boolean", default: false },
      electron: { type: "string" },
      template: { type: "boolean" },
    },
  });
  if (options.template) return console.log(JSON.stringify(DEFAULTS, null, 2));
  const [valuesFile, runtime] = positionals.map(asTyped);
  if (!valuesFile || !runtime || positionals.length > 2) throw new Error(USAGE);

  const values = readValues(valuesFile);
  // Windows copies a thumbprint with blanks and a mark that nobody sees.
  const thumbprint = options.certificate?.replace(/\W/g, "");
  const faults = [
    ...faultsOfValues(values),
    ...faultsOfRuntime(runtime),
    ...faultsOfCertificate(process.env, thumbprint),
    ...faultsOfInstaller(project.version, INSTALLER_NAME),
  ];
  if (faults.length > 0) throw new Error(["Nothing was packaged:", ...faults].join("\n- "));

  const out = asTyped(options.out);
  const electron = options.electron && asTyped(options.electron);
  const changesPublisher = options["change-publisher"];
  await packRelease({ values, runtime, out, electron, thumbprint, changesPublisher, unpackedOnly: options.dir });
  console.log(`${options.dir ? "The unpacked program is" : "The installer and latest.yml are"} in ${out}`);
}

/** npm runs a script in the project's folder, wherever the command was typed. */
function asTyped(path: string): string {
  return resolve(process.env.INIT_CWD ?? ".", path);
}

function readValues(file: string) {
  try {
    // Unlike "utf8", the decoder drops the mark with which Windows' editors begin a file.
    return JSON.parse(new TextDecoder().decode(readFileSync(file)));
  } catch (error) {
    throw new Error(`The release values in ${file} can't be read: ${messageOf(error)}`);
  }
}
