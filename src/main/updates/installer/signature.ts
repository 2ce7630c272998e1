// Whether an installer is the maker's, and the one that the feed promised.
import { buildSettings } from "../../base/buildSettings.ts";
import type { SignatureReport } from "../../platform/contract.ts";

export type SignatureVerdict = "ok" | "signature_invalid" | "publisher_mismatch" | "version_mismatch";

export function signatureVerdict(
  report: SignatureReport | null,
  version?: string,
  publisherDn = buildSettings.publisherDn,
): SignatureVerdict {
  if (report?.status !== "Valid") return "signature_invalid";
  if (!isPublisher(report.subject, publisherDn)) return "publisher_mismatch";
  return version && !productVersionMatches(report.productVersion, version) ? "version_mismatch" : "ok";
}

/** The signer may have further attributes. Where no publisher is expected, nobody is the right one. */
export function isPublisher(signerDn: string, publisherDn: string): boolean {
  const expected = [...parseDn(publisherDn)];
  const signer = parseDn(signerDn);
  return expected.length > 0 && expected.every(([key, value]) => signer.get(key) === value);
}

/** The attributes of a distinguished name, by their keys in upper case. */
export function parseDn(subject: string): Map<string, string> {
  const attributes = new Map<string, string>();
  for (const part of subject.match(/(?:"[^"]*"?|[^,"])+/g) ?? []) {
    const [, key = "", value = ""] = /^([^=]*)=(.*)$/s.exec(part) ?? [];
    if (key.trim()) attributes.set(key.trim().toUpperCase(), unquoted(value.trim()));
  }
  return attributes;
}

export function subjectCommonName(subject: string): string | null {
  return parseDn(subject).get("CN") ?? null;
}

/** Windows' own versions have four numbers and no label. */
function productVersionMatches(productVersion: string, version: string): boolean {
  const found = productVersion.trim();
  const core = version.replace(/[-+].*/s, "");
  return found === "" || found === version || found === core || found.startsWith(`${core}.`);
}

function unquoted(value: string): string {
  return /^".*"$/s.test(value) ? value.slice(1, -1).replaceAll('""', '"') : value;
}
