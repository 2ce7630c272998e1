import { launchOrFocusPMS } from "../../../../adapters/launcher/launchOrFocusPMS.ts";
import { answered, optionalText, type Tool } from "../tool.ts";

export const runLaunchPms: Tool = async (input, { adapterId }) =>
  answered(await launchOrFocusPMS({ adapterId, pmsHint: optionalText(input, "pms") }));
