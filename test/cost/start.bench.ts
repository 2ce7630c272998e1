import { execFile } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import * as electron from "electron";
import { test } from "vitest";
import { programIsBuilt } from "../setup/sharedBuild.ts";
import { atMostTimes, inTurns } from "./limits.ts";

/**
 * As the working directory it lets both the path of the build and the bare imports of the inline
 * script resolve.
 */
const root = join(import.meta.dirname, "../..");
const run = promisify(execFile);

/**
 * The clock of performance.now() starts with the process, so Node's own start is in both times.
 * The exit is needed because open handles could keep the process alive.
 */
const SAY_READY = `console.log("ready " + performance.now()); process.exit();`;
/** Only those that this start loads too: koffi is for Windows alone. */
const DEPENDENCIES = `await import("zod"); await import("mysql2/promise"); ${SAY_READY}`;

/** An Electron that is ready at once, and says when the program opens its first window. */
const INSTANT_ELECTRON = `const anything = new Proxy(function () {}, {
    get: (_, name) => {
      if (name === "then") return undefined;
      if (name === "whenReady") return () => Promise.resolve();
      if (name === "getAppPath") return () => "";
      if (name === Symbol.toPrimitive) return () => "";
      return anything;
    },
    apply: () => anything,
    construct: () => anything,
  });
  const window = new Proxy(anything, { construct() { ${SAY_READY} } });
  export { ${Object.keys(electron).map((name) => `${name === "BrowserWindow" ? "window" : "anything"} as ${name}`)} };`;

/**
 * Answers for "electron" itself, without asking the next resolver, hence the short circuit.
 */
const HOOK = `import { registerHooks } from "node:module";
  const url = new URL("electron.mjs", import.meta.url).href;
  registerHooks({ resolve: (name, context, next) => (name === "electron" ? { url, shortCircuit: true } : next(name, context)) });`;

test("the program is ready for its window within 1.5 times the time that its dependencies need to load", async () => {
  await programIsBuilt();
  const folder = mkdtempSync(join(tmpdir(), "tarnel-start-"));
  writeFileSync(join(folder, "electron.mjs"), INSTANT_ELECTRON);
  writeFileSync(join(folder, "hook.mjs"), HOOK);
  const readyAfter = async (...args: string[]) => {
    const { stdout } = await run(process.execPath, args, { cwd: root, env: { HOME: folder, LOCALAPPDATA: folder } });
    // "ready 412.7" gives 412.7; without such a line the result is NaN.
    return Number(/ready ([\d.]+)/.exec(stdout)?.[1]);
  };

  const times = await inTurns(
    21,
    () => readyAfter("--import", pathToFileURL(join(folder, "hook.mjs")).href, "build/main.js"),
    () => readyAfter("--input-type=module", "-e", DEPENDENCIES),
  );
  atMostTimes("ready for its window / dependencies loaded", times, "ms", 1.5);
}, 120_000);
