export const ESCAPE_KEYCODE = 0x0001;
const ESC_CONFIRM_MS = 400;

export const ESC_STOP_HEADLINE = "Stopped.";
export const ESC_STOP_DETAIL =
  "You pressed Esc, so the agent stopped. Anything it had already done stays as it is; nothing more will be changed by this run.";

export interface EscStop {
  keydown(keycode: number, inputFlightActive: boolean): "armed" | "ignored";
  flightStarted(): "dropped" | "none";
  pending(): boolean;
  fired(): boolean;
  stop(): void;
}

/**
 * Stops one run, once, when a person presses Esc. The agent presses keys on the same machine, so an Esc counts only when
 * no input of the agent begins within the moment after it.
 */
export function createEscStop({ cancel }: { cancel: () => void }): EscStop {
  let active = true;
  let fired = false;
  let pending: NodeJS.Timeout | null = null;

  function drop(): boolean {
    const was = pending !== null;
    if (pending) clearTimeout(pending);
    pending = null;
    return was;
  }

  return {
    keydown(keycode, inputFlightActive) {
      if (!active || fired || pending || inputFlightActive || keycode !== ESCAPE_KEYCODE) return "ignored";
      pending = setTimeout(() => {
        pending = null;
        fired = true;
        cancel();
      }, ESC_CONFIRM_MS);
      return "armed";
    },
    flightStarted: () => (drop() ? "dropped" : "none"),
    pending: () => pending !== null,
    fired: () => fired,
    stop() {
      active = false;
      drop();
    },
  };
}
