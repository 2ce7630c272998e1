import { randomUUID } from "node:crypto";
import { buildBridge } from "./bridge.ts";
import { receiveExposed, runPageApi } from "./pageApi.ts";
import { buildWire } from "./wire.ts";

/** The isolated world of the page API. The page's own scripts never see into it. Chromium crashes over a blank in the name. */
export const API_WORLD = "pageApi";
/** What the API world calls to reach the main process, and what the main process calls there. */
export const TO_MAIN = "toMain";
export const FROM_MAIN = "fromMain";

export const wire = buildWire();

// A page that knew these names could speak for the API world.
const pageEnd = randomUUID();
const apiEnd = randomUUID();
const onlyIn = (script: string) => `if (window === top) { ${script} }`;

/** Runs in the page's own world, before anything else there. */
export const pageWorldScript = onlyIn(`(${receiveExposed})((${buildBridge})("${pageEnd}", "${apiEnd}"));`);

/** Runs in the API world; `pageApi` is the text of a CommonJS file. */
export function apiWorldScript(pageApi: string): string {
  return onlyIn(`globalThis.${FROM_MAIN} = (${runPageApi})(
    (${buildBridge})("${apiEnd}", "${pageEnd}"),
    (${buildWire})(),
    globalThis.${TO_MAIN},
    function (require, module, exports) {\n${pageApi}\n},
  );`);
}
