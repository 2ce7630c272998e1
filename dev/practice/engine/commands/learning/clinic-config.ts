import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { putOverride, readOverrides } from "../../library/clinicConfig.ts";

export const call: Call = { words: 1, takes: ["pms", "patch-json"] };

/** "show", "set" and "clear" what the clinic lays over the profile of a practice software. */
export default async function clinicConfig({ words: [verb], flags }: Engine): Promise<CommandResult> {
  const home = process.env.CORVANE_CUA_HOME ?? "";
  const { pms, "patch-json": patch } = flags;
  if (verb === "show") return { success: true, overrides: readOverrides(home) };
  if (verb === "set" && pms && patch) putOverride(home, pms, JSON.parse(patch));
  else if (verb === "clear" && pms) putOverride(home, pms, null);
  else return { success: false, ok: false, detail: "unknown verb, or a flag is missing" };
  return { success: true, ok: true, detail: `${verb} ${pms}` };
}
