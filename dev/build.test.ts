import { build } from "esbuild";
import { expect, test } from "vitest";
import { mainBuild } from "./build.ts";

const ON_DEMAND = [
  "node_modules/electron-updater/",
  "node_modules/eventsource-parser/",
  "node_modules/tar/",
  "node_modules/js-yaml/",
  "src/main/updates/repair/repairer.ts",
  "src/main/assistants/model/callAnthropic.ts",
  "src/main/assistants/sqlGuard/",
  "src/main/assistants/ask/Answer.ts",
  "src/main/assistants/doctor/advisor/Investigation.ts",
  "src/main/assistants/doctor/wizard/IntegrationOrchestrator.ts",
];

test("what only an update, an assistant or a repair needs is built, and isn't read at the start", async () => {
  const { inputs, outputs } = (await build({ ...mainBuild(), write: false, metafile: true })).metafile;
  const pieces = new Set(["build/main.js"]);
  for (const piece of pieces) {
    for (const { path, kind } of outputs[piece]?.imports ?? []) if (kind === "import-statement") pieces.add(path);
  }
  const atStart = [...pieces].flatMap((piece) => Object.keys(outputs[piece]?.inputs ?? {}));
  const among = (files: string[]) => ON_DEMAND.filter((path) => files.some((file) => file.startsWith(path)));
  expect(among(Object.keys(inputs))).toEqual(ON_DEMAND);
  expect(atStart).toContain("src/main/webApp/programWindow.ts");
  expect(among(atStart)).toEqual([]);
});
