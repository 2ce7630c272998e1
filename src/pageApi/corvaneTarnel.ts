import { contextBridge } from "electron";
import { adapters } from "./adapters.ts";
import { assistants } from "./assistants.ts";
import { automation } from "./automation.ts";
import { learning } from "./learning.ts";
import { repeatRefusedLinks } from "./leaving.ts";
import { operations } from "./operations.ts";
import { program } from "./program.ts";

const corvaneTarnel = { ...program, ...adapters, ...automation, ...assistants, ...learning, ...operations };

/** What every page of the program's own windows finds as `window.corvaneTarnel`. */
export type CorvaneTarnel = typeof corvaneTarnel;

contextBridge.exposeInMainWorld("corvaneTarnel", corvaneTarnel);
repeatRefusedLinks();
