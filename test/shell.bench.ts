import { execFile } from "node:child_process";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startProgram } from "./program.ts";

const root = join(import.meta.dirname, "..");
const run = promisify(execFile);
const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN;

declare global {
  interface Window {
    bare: { call(payload: unknown): Promise<null> };
  }
}

/** The time of one call, measured in the page over some hundred of them. */
const callTime = (page: Page, ours: boolean) =>
  page.evaluate(async (ours) => {
    const call = ours
      ? () => window.corvaneTarnel.getSyncManifest("clipboard")
      : () => window.bare.call({ adapterId: "clipboard" });
    const start = performance.now();
    for (let n = 0; n < 300; n += 1) await call();
    return (performance.now() - start) / 300;
  }, ours);

test("a request through page API, schema and handler costs at most 1.3 times a bare call", async () => {
  await using program = await startProgram();
  await using bare = await startProgram({ folder: join(import.meta.dirname, "bare") });
  const [ourPage, barePage] = [await program.page("main"), await bare.page("main")];
  await ourPage.getByText("Inside Tarnel").waitFor();
  const [ours, theirs]: [number[], number[]] = [[], []];
  for (let round = 0; round < 15; round += 1) {
    ours.push(await callTime(ourPage, true));
    theirs.push(await callTime(barePage, false));
  }
  const ratio = median(ours) / median(theirs);
  console.log(`request ${median(ours).toFixed(2)} ms / bare call ${median(theirs).toFixed(2)} ms: ${ratio.toFixed(2)}`);
  expect(ratio).toBeLessThan(1.3);
}, 60_000);

/** An Electron that is ready at once, and says when the program opens its first window. */
function instantElectron(names: Iterable<string>): string {
  return `const anything = new Proxy(function () {}, {
    get: (_, name) => {
      if (name === "then") return undefined;
      if (name === "whenReady") return () => Promise.resolve();
      if (name === "getAppPath") return () => "";
      if (name === Symbol.toPrimitive) return () => "";
      return anything;
    },
    apply: () => anything,
    construct: () => { console.log("ready " + performance.now()); process.exit(); },
  });
  ${[...names].map((name) => `export const ${name} = anything;`).join("\n")}`;
}

test("the program is ready for its window within 1.5 times the time that its dependencies need to load", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tarnel-start-"));
  const program = readFileSync(join(root, "build/main.js"), "utf8");
  const names = new Set(
    [...program.matchAll(/^import \{ (.+) \} from "electron";$/gm)].flatMap(([, list = ""]) =>
      list.split(", ").map((name) => name.split(" as ")[0] ?? ""),
    ),
  );
  writeFileSync(join(folder, "electron.mjs"), instantElectron(names));
  writeFileSync(
    join(folder, "hook.mjs"),
    `import { registerHooks } from "node:module";
    const url = new URL("electron.mjs", import.meta.url).href;
    registerHooks({ resolve: (name, context, next) => (name === "electron" ? { url, shortCircuit: true } : next(name, context)) });`,
  );
  const dependencies = `await import("zod"); await import("mysql2/promise"); await import("koffi");
    console.log("ready " + performance.now());`;

  const readyAfter = async (...args: string[]) => {
    const { stdout } = await run(process.execPath, args, { cwd: root, env: { ...process.env, LOCALAPPDATA: folder } });
    return Number(/ready ([\d.]+)/.exec(stdout)?.[1]);
  };
  const [ours, theirs]: [number[], number[]] = [[], []];
  for (let round = 0; round < 9; round += 1) {
    ours.push(await readyAfter("--import", pathToFileURL(join(folder, "hook.mjs")).href, "build/main.js"));
    theirs.push(await readyAfter("--input-type=module", "-e", dependencies));
  }
  const ratio = median(ours) / median(theirs);
  console.log(
    `ready after ${median(ours).toFixed(0)} ms / dependencies ${median(theirs).toFixed(0)} ms: ${ratio.toFixed(2)}`,
  );
  expect(ratio).toBeLessThan(1.5);
}, 60_000);
