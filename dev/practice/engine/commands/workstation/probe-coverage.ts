import type { Call } from "../../call.ts";
import type { CommandResult, Engine } from "../../Engine.ts";
import { perceptionMode } from "../../library/clinicConfig.ts";

export const call: Call = { needs: ["pms"] };

/** How many controls of each software's main window UI Automation sees. */
const CONTROLS = new Map(Object.entries({ opendental: 212, dentrix: 3, eaglesoft: 64, abeldent: 88, medesync: 140 }));

/** Says whether a software can be worked by its controls, or only by its picture. */
export default async function probeCoverage({ flags: { pms = "" }, wishes }: Engine): Promise<CommandResult> {
  const controls = wishes.seesNoControls ? 2 : CONTROLS.get(pms);
  if (controls === undefined) return { success: false, error: `no profile for '${pms}'` };
  return {
    success: true,
    pms_id: pms,
    controls,
    perception_mode: perceptionMode(pms),
    recommended_mode: controls > 50 ? "uia-first" : "vlm-only",
  };
}
