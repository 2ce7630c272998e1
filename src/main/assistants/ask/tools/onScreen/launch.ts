import { launchOrFocusPMS } from "../../../../adapters/launcher/launchOrFocusPMS.ts";
import { inTurn } from "../../../../tasks/screen/pmsScreen.ts";
import { answered, optionalText, type Tool } from "../tool.ts";

export const runLaunchPms: Tool = async (input, { adapterId, voided }) => {
  const pmsHint = optionalText(input, "pms");
  return answered(await inTurn(() => launchOrFocusPMS({ adapterId, pmsHint }), voided));
};
