// The engine's eye and hand. Both go through the stand-in's desk; where there is none, it works blind.
import type { AgentAct } from "../../../electron/desk/otherPrograms.ts";
import type { CaptureWish } from "../../../electron/desk/server.ts";

const desk = process.env.TARNEL_DESK;

export interface Photograph {
  jpeg: Buffer;
  /** In physical screen pixels. */
  area: Electron.Rectangle;
}

/** One display, with every window of the program that is visible and not protected. */
export async function photograph(of: CaptureWish): Promise<Photograph | null> {
  const answer = await ask(`/capture.jpg?${new URLSearchParams({ of: JSON.stringify(of) })}`);
  return (
    answer && { jpeg: Buffer.from(await answer.arrayBuffer()), area: JSON.parse(answer.headers.get("x-area") ?? "") }
  );
}

export async function actInPms(agent: AgentAct): Promise<void> {
  await (await ask("/orders", { method: "POST", body: JSON.stringify({ agent }) }))?.text();
}

async function ask(path: string, request: RequestInit = {}): Promise<Response | null> {
  if (!desk) return null;
  const answer = await fetch(desk + path, { ...request, signal: AbortSignal.timeout(60_000) }).catch(() => null);
  return answer?.ok ? answer : null;
}
