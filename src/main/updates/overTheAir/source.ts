// Where new engines come from, and whether they are fetched at all.
import { buildSettings } from "../../base/buildSettings.ts";
import { signingKey } from "./manifest.ts";

export function cuaManifestUrl(): string | null {
  const named = process.env.CORVANE_CUA_UPDATE_URL?.trim() ?? "";
  if (/^https:\/\//i.test(named)) return named;
  return buildSettings.cuaUpdateHost ? `https://${buildSettings.cuaUpdateHost}/updates/cua/manifest.json` : null;
}

/** Null while engine updates are on. */
export function whyOtaIsOff(): "ota-disabled" | "ota-not-configured" | "signing-key-unconfigured" | null {
  if (!/^(|0|false)$/i.test(process.env.CORVANE_CUA_UPDATE_DISABLED?.trim() ?? "")) return "ota-disabled";
  if (!cuaManifestUrl()) return "ota-not-configured";
  return otaPublicKeyConfigured() ? null : "signing-key-unconfigured";
}

export function cuaOtaEnabled(): boolean {
  return whyOtaIsOff() === null;
}

export function otaPublicKeyConfigured(): boolean {
  return signingKey(buildSettings.cuaUpdatePublicKeyPem) !== null;
}
