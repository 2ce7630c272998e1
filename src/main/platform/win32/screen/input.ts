import type { Desktop } from "../../contract.ts";
import type { Koffi } from "../koffi.ts";

type InputCalls = Pick<Desktop, "lastInputAge" | "pressChord" | "releaseHeldInput">;

const released = 0x0002;
const extended = 0x0001;
/**
 * Page up and down, end, home, the arrows, insert and delete, the Windows keys, and Ctrl and Alt on the right: without
 * the mark they are their twins on the number pad or on the left.
 */
const extendedKeys = new Set([0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28, 0x2d, 0x2e, 0x5b, 0x5c, 0xa3, 0xa5]);
/** Shift, Ctrl and Alt on both sides, and the Windows keys. */
const modifierKeys = [0xa0, 0xa1, 0xa2, 0xa3, 0xa4, 0xa5, 0x5b, 0x5c];
const mouseButtons = [
  { key: 0x01, up: 0x0004 },
  { key: 0x02, up: 0x0010 },
  { key: 0x04, up: 0x0040 },
];

export function inputCalls(koffi: Koffi): InputCalls {
  const user32 = koffi.load("user32.dll");
  const kernel32 = koffi.load("kernel32.dll");
  const lastInputInfo = koffi.struct("LASTINPUTINFO", { cbSize: "uint32", dwTime: "uint32" });
  const keyboardInput = koffi.struct("KEYBDINPUT", {
    wVk: "uint16",
    wScan: "uint16",
    dwFlags: "uint32",
    time: "uint32",
    dwExtraInfo: "uintptr",
  });
  const mouseInput = koffi.struct("MOUSEINPUT", {
    dx: "int32",
    dy: "int32",
    mouseData: "uint32",
    dwFlags: "uint32",
    time: "uint32",
    dwExtraInfo: "uintptr",
  });
  const input = koffi.struct("INPUT", {
    type: "uint32",
    event: koffi.union("INPUTEVENT", { mouse: mouseInput, key: keyboardInput }),
  });

  const GetLastInputInfo = user32.func("GetLastInputInfo", "BOOL", [koffi.inout(koffi.pointer(lastInputInfo))]);
  const GetTickCount = kernel32.func("uint32 GetTickCount()");
  const GetAsyncKeyState = user32.func("int16 GetAsyncKeyState(int key)");
  const MapVirtualKeyW = user32.func("uint32 MapVirtualKeyW(uint32 key, uint32 to)");
  const SendInput = user32.func("SendInput", "uint32", ["uint32", koffi.pointer(input), "int"]);

  const keyEvent = (wVk: number, up: boolean) => ({
    type: 1,
    event: {
      key: {
        wVk,
        wScan: MapVirtualKeyW(wVk, 0),
        dwFlags: (up ? released : 0) | (extendedKeys.has(wVk) ? extended : 0),
        time: 0,
        dwExtraInfo: 0,
      },
    },
  });
  const buttonUp = (dwFlags: number) => ({
    type: 0,
    event: { mouse: { dx: 0, dy: 0, mouseData: 0, dwFlags, time: 0, dwExtraInfo: 0 } },
  });

  /** The tick counts between which this program last sent input. */
  let ours: { from: number; to: number } | null = null;

  function send(events: object[]): boolean {
    if (events.length === 0) return true;
    const from = GetTickCount();
    const sent = SendInput(events.length, events, koffi.sizeof(input));
    if (sent > 0) ours = { from, to: GetTickCount() };
    return sent === events.length;
  }

  return {
    lastInputAge() {
      const last = { cbSize: koffi.sizeof(lastInputInfo), dwTime: 0 };
      if (!GetLastInputInfo(last)) return null;
      return {
        // The tick count starts again at 0 every 49.7 days.
        ms: Math.max(0, (GetTickCount() - last.dwTime) | 0),
        ours: ours !== null && last.dwTime >= ours.from && last.dwTime <= ours.to,
      };
    },
    pressChord: (keys) =>
      send([...keys.map((key) => keyEvent(key, false)), ...keys.toReversed().map((key) => keyEvent(key, true))]),
    releaseHeldInput() {
      const isDown = (key: number) => GetAsyncKeyState(key) < 0;
      send([
        ...modifierKeys.filter(isDown).map((key) => keyEvent(key, true)),
        ...mouseButtons.filter(({ key }) => isDown(key)).map(({ up }) => buttonUp(up)),
      ]);
    },
  };
}
