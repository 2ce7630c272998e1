import type { MicGuardStatus, RoomListenerStatus } from "../../shared/channels/clinic/roomListener.ts";
import { byId } from "../shared/page.ts";

const REFRESH_MS = 1000;

type Line = [text: string, isTrouble?: boolean];

/** Keeps the line under each of the microphone's two switches true. */
export function showMicrophoneStatus(): void {
  const refresh = async () => {
    show("listener-status", listenerLine(await window.corvaneTarnel.getRoomListenerStatus()));
    show("guard-status", guardLine(await window.corvaneTarnel.micGuardStatus()));
  };
  void refresh();
  setInterval(refresh, REFRESH_MS);
}

function show(id: string, [text, isTrouble = false]: Line): void {
  const line = byId(id);
  // A screen reader says it again whenever it is written.
  if (line.textContent !== text) line.textContent = text;
  line.classList.toggle("bad", isTrouble);
}

function listenerLine({ state, detail = "Getting ready" }: RoomListenerStatus): Line {
  if (state === "off") return ["Off. Tarnel isn't listening."];
  if (state === "listening") return ["Listening now."];
  if (state === "prompting") return ["Asking whether to start the appointment."];
  return state === "idle" ? [`Waiting. ${detail}.`] : [`Can't listen. ${detail}.`, true];
}

function guardLine(guard: MicGuardStatus): Line {
  const { enabled, running, downReason, lastError, device, volumePercent, corrections } = guard;
  if (!enabled) return ["Off."];
  if (downReason === "stopped") return ["Not running on this computer."];
  if (downReason === "restarting") return ["It stopped, and starts again in a moment.", true];
  if (!running) return ["It can't run. Switch it off and on to try again.", true];
  if (lastError) return [`Can't check the level: ${lastError}`, true];
  if (volumePercent === null) return ["Checking the level…"];
  const times = corrections === 1 ? "once" : `${corrections} times`;
  // What was read before a correction no longer holds.
  const level = guard.lastCheckAt === guard.lastCorrectionAt ? "was just turned up" : `is at ${volumePercent}%`;
  return [`${device || "The microphone"} ${level}.${corrections > 0 ? ` Corrected ${times} so far.` : ""}`];
}
