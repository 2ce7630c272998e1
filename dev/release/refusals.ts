// What keeps a release from being packaged, one sentence a fault. The build settings' own defaults say what is needed.
import { statSync } from "node:fs";
import { join } from "node:path";
import { type BuildSettings, DEFAULTS } from "../../src/main/base/buildSettings.ts";
import { parseLatestYml } from "../../src/main/updates/installer/release.ts";
import { isPublisher, parseDn } from "../../src/main/updates/installer/signature.ts";
import { signingKey } from "../../src/main/updates/overTheAir/manifest.ts";
import { isJsonObject } from "../../src/shared/json.ts";

/** Nothing, the word itself, or a host under the domain that is kept for examples. */
const PLACEHOLDER = /^\s*$|PLACEHOLDER|\.example(?![\w-]|\.\w)/;

/** The texts that would cost a clinic its updates or its diagnostics without a word, were they mistyped. */
const FORMS: { [Name in keyof BuildSettings]?: [mustBe: string, fits: (text: string) => boolean] } = {
  appUpdateFeedUrl: ["an https address", (text) => URL.parse(text)?.protocol === "https:"],
  publisherDn: ['a subject as Windows writes it, "CN=…, O=…, L=…, S=…, C=…"', isWindowsSubject],
  cuaUpdateHost: ["a host alone", (text) => URL.parse(`https://${text}`)?.host === text.toLowerCase()],
  cuaUpdatePublicKeyPem: ["an Ed25519 public key as PEM", (text) => signingKey(text) !== null],
  watchtowerPublicKey: ["32 bytes in base64", (text) => /^[A-Za-z0-9+/]{43}=$/.test(text)],
  bundleKeyLabel: ["21 ASCII characters", (text) => /^[ -~]{21}$/.test(text)],
};

const RUNTIME_NEEDS = {
  interpreter: "python/python.exe",
  engine: "corvane-cua/src/corvane_cua/__init__.py",
};

export function faultsOfValues(values: unknown): string[] {
  return isJsonObject(values) ? faultsOfGroup(values, DEFAULTS, "") : ["the release values are no JSON object"];
}

export function faultsOfRuntime(folder: string): string[] {
  return Object.entries(RUNTIME_NEEDS)
    .map(([what, file]) => [what, join(folder, file)] as const)
    .filter(([, path]) => !isFile(path))
    .map(([what, path]) => `the runtime has no ${what}: ${path} is missing`);
}

/** The version is part of the installer's name, which an installed Tarnel reads in latest.yml. */
export function faultsOfInstaller(version: string, fileName: string): string[] {
  const offered = { version, files: [{ url: fileName, sha512: `${"A".repeat(86)}==` }] };
  return parseLatestYml(offered, DEFAULTS.appUpdateFeedUrl) ? [] : [`no installed Tarnel would take ${fileName}`];
}

/** A certificate of Windows' store is named by its thumbprint; any other comes as a file. */
export function faultsOfCertificate(env: NodeJS.ProcessEnv, thumbprint?: string): string[] {
  if (thumbprint !== undefined)
    return /^[0-9a-f]{40}$/i.test(thumbprint) ? [] : ["the certificate's thumbprint must have 40 hexadecimal digits"];
  return Object.entries({ WIN_CSC_LINK: "the certificate's file", WIN_CSC_KEY_PASSWORD: "the certificate's password" })
    .filter(([name]) => !env[name])
    .map(([name, what]) => `${name}, ${what}, is not set in the environment`);
}

/** An installed Tarnel runs nothing that somebody else signed, so such a release could never be mended. */
export function refuseOtherSigner(subject: string, publisherDn: string): void {
  // electron-builder names some attributes in its own way.
  const signer = subject.replace(/(?<=^|,)ST=/g, "S=").replace(/(?<=^|,)(?=\d+\.\d)/g, "OID.");
  if (isPublisher(signer, publisherDn)) return;
  throw new Error(`Nothing was packaged: publisherDn is not the certificate's subject.
- the certificate: ${signer}
- publisherDn: ${publisherDn}`);
}

function faultsOfGroup(given: Record<string, unknown>, defaults: Record<string, unknown>, within: string): string[] {
  const strangers = Object.keys(given).filter((key) => !Object.hasOwn(defaults, key));
  return [
    ...Object.entries(defaults).flatMap(([key, model]) => faultsOf(`${within}${key}`, given[key], model)),
    ...strangers.map((key) => `${within}${key} is no build setting`),
  ];
}

function faultsOf(name: string, value: unknown, model: unknown): string[] {
  if (value === undefined || value === null) return [`${name} is missing`];
  if (kindOf(value) !== kindOf(model)) return [`${name} must be ${kindOf(model)}`];
  if (Array.isArray(value) && Array.isArray(model))
    return value.flatMap((each, index) => faultsOf(`${name}[${index}]`, each, model[0] ?? each));
  if (isJsonObject(value) && isJsonObject(model)) return faultsOfGroup(value, model, `${name}.`);
  if (typeof value !== "string") return [];
  if (PLACEHOLDER.test(value)) return [`${name} is still a placeholder`];
  const [mustBe, fits] = FORMS[name as keyof BuildSettings] ?? [];
  return fits?.(value) === false ? [`${name} must be ${mustBe}`] : [];
}

function kindOf(value: unknown): string {
  if (Array.isArray(value)) return "a list";
  return isJsonObject(value) ? "an object" : `a ${typeof value}`;
}

/** OpenSSL calls the state "ST", which no report of Windows would ever match. */
function isWindowsSubject(text: string): boolean {
  const attributes = parseDn(text);
  return attributes.has("CN") && !attributes.has("ST");
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
