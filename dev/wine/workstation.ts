import { spawn, spawnSync } from "node:child_process";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";
import type { ScreenRect, WindowHandle } from "../../src/main/platform/contract.ts";
import { desktop } from "../../src/main/platform/desktop.ts";
import { until } from "../../test/patience.ts";

const koffi = createRequire(import.meta.url)("koffi") as typeof import("koffi");
const closeMessage = 0x0010;
const activateMessage = 0x0006;
const hangMessage = 0x8000;
let inMessageLoop = false;

interface WindowToOpen {
  title: string;
  /** Any class name, such as the taskbar's. */
  className?: string;
  rect?: ScreenRect;
  topmost?: boolean;
}

export interface TestWindow {
  hwnd: WindowHandle;
  pid: number;
  close(): void;
  /** From now on the window leaves its messages lying. */
  hang(): void;
}

/** A real window of a process of its own. Titles tell the windows of one test apart. */
export async function openTestWindow(window: WindowToOpen): Promise<TestWindow> {
  const owner = spawn(process.execPath, [fileURLToPath(import.meta.url), JSON.stringify(window)], { stdio: "ignore" });
  const shown = await until(() =>
    desktop()
      .enumVisibleTitledWindows()
      .find(({ title }) => title === window.title),
  );
  const PostMessageW = koffi.load("user32.dll").func("PostMessageW", "bool", ["intptr", "uint32", "intptr", "intptr"]);
  const tell = (message: number) => PostMessageW(BigInt(shown.hwnd), message, 0, 0);
  process.once("exit", () => owner.kill());
  return { hwnd: shown.hwnd, pid: shown.pid, close: () => tell(closeMessage), hang: () => tell(hangMessage) };
}

/** A window of this very process, with a handler in JavaScript as Electron's have. It notes where that was run from. */
export function openOwnWindow(title: string): { hwnd: WindowHandle; activations: string[]; close(): void } {
  const DefWindowProcW = koffi.load("user32.dll").func("intptr DefWindowProcW(intptr, uint32, uintptr, intptr)");
  const activations: string[] = [];
  const handler = koffi.register(
    (hwnd: number, message: number, ...values: number[]) => {
      if (message === activateMessage) activations.push(inMessageLoop ? "from the message loop" : "inside a call");
      return DefWindowProcW(hwnd, message, ...values);
    },
    koffi.pointer(koffi.proto("intptr WindowProc(intptr, uint32, uintptr, intptr)")),
  );
  const window = showWindow({ title }, handler);
  activations.length = 0;
  return { ...window, activations };
}

/** What a person does with the workstation's own keyboard and mouse, in the words of xdotool. */
export function person(...does: string[]): void {
  const { status } = spawnSync("start.exe", ["/wait", "/unix", "/usr/bin/xdotool", ...does], { stdio: "ignore" });
  if (status !== 0) throw new Error(`xdotool ${does.join(" ")} failed`);
}

/** Whether Windows counts a key as pressed. */
export function isKeyDown(virtualKey: number): boolean {
  return koffi.load("user32.dll").func("GetAsyncKeyState", "int16", ["int"])(virtualKey) < 0;
}

function showWindow({ title, className = "TarnelTestWindow", rect, topmost }: WindowToOpen, handler?: unknown) {
  const user32 = koffi.load("user32.dll");
  const windowClass = koffi.struct("WNDCLASSW", {
    style: "uint32",
    lpfnWndProc: "void *",
    cbClsExtra: "int",
    cbWndExtra: "int",
    hInstance: "intptr",
    hIcon: "intptr",
    hCursor: "intptr",
    hbrBackground: "intptr",
    lpszMenuName: "str16",
    lpszClassName: "str16",
  });
  const RegisterClassW = user32.func("RegisterClassW", "uint16", [koffi.pointer(windowClass)]);
  const CreateWindowExW = user32.func(
    "intptr CreateWindowExW(uint32 exStyle, str16 class, str16 title, uint32 style, int x, int y, int width, int height, intptr parent, intptr menu, intptr instance, void *data)",
  );
  const PeekMessageW = user32.func(
    "bool PeekMessageW(void *message, intptr hwnd, uint32 from, uint32 to, uint32 remove)",
  );
  const DispatchMessageW = user32.func("intptr DispatchMessageW(void *message)");
  const IsWindow = user32.func("bool IsWindow(intptr hwnd)");
  const SetWindowTextW = user32.func("bool SetWindowTextW(intptr hwnd, str16 title)");

  RegisterClassW({
    style: 0,
    lpfnWndProc: handler ?? user32.symbol("DefWindowProcW"),
    cbClsExtra: 0,
    cbWndExtra: 0,
    hInstance: 0,
    hIcon: 0,
    hCursor: 0,
    hbrBackground: 6,
    lpszMenuName: null,
    lpszClassName: className,
  });
  const overlappedAndVisible = 0x10cf0000;
  const { x, y, width, height } = rect ?? { x: 50, y: 50, width: 400, height: 300 };
  const hwnd = CreateWindowExW(
    topmost ? 8 : 0,
    className,
    "",
    overlappedAndVisible,
    x,
    y,
    width,
    height,
    0,
    0,
    0,
    null,
  );

  const message = Buffer.alloc(48);
  const messageCode = 8;
  let isNamed = false;
  const pump = setInterval(() => {
    inMessageLoop = true;
    let isAtRest = true;
    while (PeekMessageW(message, 0, 0, 0, 1)) {
      isAtRest = false;
      if (message.readUInt32LE(messageCode) === hangMessage) {
        clearInterval(pump);
        setInterval(() => {}, 1000);
        return;
      }
      DispatchMessageW(message);
    }
    inMessageLoop = false;
    // It comes to the top once more when it hears that it is shown. Whoever looks for its title finds it after that.
    if (isAtRest && !isNamed) isNamed = SetWindowTextW(hwnd, title);
    if (!IsWindow(hwnd)) clearInterval(pump);
  }, 10);
  return { hwnd: String(hwnd), close: () => void user32.func("bool DestroyWindow(intptr hwnd)")(hwnd) };
}

if (process.argv[1] === fileURLToPath(import.meta.url)) showWindow(JSON.parse(process.argv[2] ?? "{}"));
