// Opens the clinic's practice software, or brings it to the front when it runs already.
import { log, messageOf } from "../../base/log.ts";
import { desktop, nativeWindowAvailable } from "../../platform/desktop.ts";
import { resolveExePath } from "./exePath.ts";
import { type PmsLaunchSpec, resolveSpec } from "./launchSpecs.ts";
import { focusPms, isPmsRunning } from "./pmsWindow.ts";
import { StartCard } from "./StartCard.ts";

export interface PmsLaunchResult {
  status: "error" | "not-found" | "focused" | "launched";
  /** Null when the request means no practice software that can be opened. */
  displayName: string | null;
  /** The program that was to be started. */
  exePath?: string;
  /** A sentence for the person, to be shown as it stands. */
  detail: string;
}

/** By display name, from the start until its card has closed. */
const launchInProgress = new Set<string>();

/**
 * Takes the overlay and the foreground, so call it `inTurn`. Answers as soon as the program has started: the overlay
 * goes on to wait for its window. Never rejects.
 */
export async function launchOrFocusPMS(request: { adapterId: string; pmsHint?: string }): Promise<PmsLaunchResult> {
  if (!nativeWindowAvailable()) {
    const detail = "Launching the practice software only works on the Windows workstation.";
    return { status: "error", displayName: null, detail };
  }
  const spec = resolveSpec(request.adapterId, request.pmsHint);
  if (!spec) {
    const detail = "I don't have a desktop practice application configured to open from here.";
    return { status: "not-found", displayName: null, detail };
  }
  const { displayName, envOverrideKey } = spec;
  if (isPmsRunning(spec)) {
    const detail = (await focusPms(spec).catch(() => false))
      ? `${displayName} is already running — I've brought it to the front.`
      : `${displayName} is already running. Click its taskbar icon to bring it up.`;
    return { status: "focused", displayName, detail };
  }
  const exePath = resolveExePath(spec);
  if (!exePath) {
    const detail = `I couldn't find ${displayName} installed on this PC. Open it from the Start menu once, or set ${envOverrideKey} to its full .exe path and restart, and I'll be able to launch it next time.`;
    return { status: "not-found", displayName, detail };
  }
  if (launchInProgress.has(displayName)) {
    const detail = `${displayName} is already starting up — hang tight, it'll be up shortly.`;
    return { status: "launched", displayName, exePath, detail };
  }
  return start(spec, exePath);
}

async function start(spec: PmsLaunchSpec, exePath: string): Promise<PmsLaunchResult> {
  const { displayName } = spec;
  launchInProgress.add(displayName);
  let card: StartCard | undefined;
  try {
    card = new StartCard(spec);
    await desktop().startProgram(exePath);
  } catch (error) {
    const reason = messageOf(error);
    launchInProgress.delete(displayName);
    log("pmsLaunch", `spawn error: ${reason}`);
    card?.showFailure(reason);
    return { status: "error", displayName, exePath, detail: `Couldn't start ${displayName}: ${reason}` };
  }
  void card.driveToReady().finally(() => launchInProgress.delete(displayName));
  const detail = `Opening ${displayName} now — you'll see it come up shortly (cold starts can take a minute or two).`;
  return { status: "launched", displayName, exePath, detail };
}
