import { app } from "electron";
import type { AppTarget } from "../../shared/channels/program.ts";
import { buildSettings } from "../base/buildSettings.ts";
import { getSettings } from "../base/settings.ts";

const LOOPBACK_HOSTS = new Set(["localhost", "127.0.0.1", "[::1]"]);

/** Which web app this workstation shows; an unpackaged build has the developer's own. */
export function appTarget(): AppTarget {
  if (!app.isPackaged) return "dev";
  return getSettings().appTarget === "staging" ? "staging" : "prod";
}

/** The web app's origin for the current target; read anew at each call. */
export function appTargetBase(): string {
  const target = appTarget();
  if (target === "dev") return originOf(process.env.TARNEL_TARGET_URL) ?? buildSettings.developmentOrigin;
  return target === "staging" ? buildSettings.stagingOrigin : buildSettings.productionOrigin;
}

/** Whether this address is the web app of the target that is not in use, as a page's is that has outlived a switch. */
export function isOfOtherTarget(address: string): boolean {
  const origin = originOf(address);
  const targets = [buildSettings.productionOrigin, buildSettings.stagingOrigin];
  return origin !== originOf(appTargetBase()) && targets.some((target) => originOf(target) === origin);
}

/** Whether a page at this address is the web app: the one rule for patient data. */
export function isWebAppUrl(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (LOOPBACK_HOSTS.has(url.hostname)) return url.protocol === "http:" || url.protocol === "https:";
  const { webAppDomain, marketingHosts } = buildSettings;
  return (
    url.protocol === "https:" &&
    (url.hostname === webAppDomain || url.hostname.endsWith(`.${webAppDomain}`)) &&
    !marketingHosts.includes(url.hostname)
  );
}

/**
 * Whether our windows show this address and give it the microphone. On a workstation any program may listen on a port of
 * this computer, so there only the target's own counts.
 */
export function belongsInWindow(address: string): boolean {
  if (!isWebAppUrl(address)) return false;
  const { hostname, origin } = new URL(address);
  return !app.isPackaged || !LOOPBACK_HOSTS.has(hostname) || origin === originOf(appTargetBase());
}

/** The origin of an address as text, or null when it has none. */
export function originOf(address: string | undefined): string | null {
  const origin = URL.parse(address ?? "")?.origin;
  return origin && origin !== "null" ? origin : null;
}
