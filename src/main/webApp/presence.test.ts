import type { WebContents } from "electron";
import { expect, it, vi } from "vitest";
import { humanAtInvoke, noteAgentInput, noteSelfRefocus } from "./presence.ts";

interface Moment {
  focused?: boolean;
  lastInput?: { ms: number; ours: boolean } | null;
  /** How long ago, in milliseconds. */
  agentInput?: number;
  selfRefocus?: number;
}

const world = vi.hoisted((): Moment => ({}));

vi.mock("electron", () => ({
  BrowserWindow: { fromWebContents: () => ({ isFocused: () => world.focused }) },
  powerMonitor: { getSystemIdleTime: () => 2 },
}));
vi.mock("../platform/desktop.ts", () => ({ desktop: () => ({ lastInputAge: () => world.lastInput }) }));

const ago = (ms: number) => performance.now() - ms;

it.each<[string, boolean, Moment]>([
  ["a person has just typed", true, {}],
  ["Windows can't tell, and the system was used two seconds ago", true, { lastInput: null }],
  ["another window has the focus", false, { focused: false }],
  ["nobody has touched anything for five seconds", false, { lastInput: { ms: 5000, ours: false } }],
  ["the last key was the program's own", false, { lastInput: { ms: 1000, ours: true } }],
  ["the agent moved the mouse at that moment", false, { agentInput: 1100 }],
  ["the agent stopped well before", true, { agentInput: 3000 }],
  ["the program brought its window forward since", false, { selfRefocus: 500 }],
])("%s: %s", (_, somebodyThere, { agentInput = 60_000, selfRefocus = 60_000, ...rest }) => {
  Object.assign(world, { focused: true, lastInput: { ms: 1000, ours: false } }, rest);
  noteAgentInput(ago(agentInput));
  noteSelfRefocus(ago(selfRefocus));
  expect(humanAtInvoke({} as WebContents)).toBe(somebodyThere);
});
