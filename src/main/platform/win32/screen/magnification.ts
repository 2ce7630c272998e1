import type { Desktop } from "../../contract.ts";
import type { Koffi } from "../koffi.ts";

type MagnificationCalls = Pick<Desktop, "startMagnification" | "showSystemCursor" | "stopMagnification">;

/** The library is loaded when it is first needed: not every Windows has it. */
export function magnificationCalls(koffi: Koffi): MagnificationCalls {
  let library: { show(shown: number): number; stop(): number } | null = null;
  return {
    startMagnification() {
      try {
        const magnification = koffi.load("Magnification.dll");
        const show = magnification.func("BOOL __stdcall MagShowSystemCursor(BOOL shown)");
        const stop = magnification.func("BOOL __stdcall MagUninitialize()");
        if (magnification.func("BOOL __stdcall MagInitialize()")()) library = { show, stop };
      } catch {
        // The agent's pointer then goes around Windows' own.
      }
      return library !== null;
    },
    showSystemCursor: (shown) => Boolean(library?.show(Number(shown))),
    stopMagnification() {
      library?.stop();
      library = null;
    },
  };
}
