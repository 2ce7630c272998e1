import { readFileSync } from "node:fs";
import type { DetectedConfig } from "../../../../shared/channels/clinic/directDb.ts";
import { buildSettings } from "../../../base/buildSettings.ts";

const OD_DEFAULT_MYSQL_PORT = 3306;

export function detectOpenDentalConfig(paths = buildSettings.openDentalConfigPaths): DetectedConfig {
  for (const source of paths) {
    const config = readConfig(source);
    if (config) return { found: true, source, config };
  }
  return { found: false };
}

type Config = Extract<DetectedConfig, { found: true }>["config"];

function readConfig(path: string): Config | null {
  let xml: string;
  try {
    xml = readFileSync(path, "utf8");
  } catch {
    return null;
  }
  const computer = tagValue(xml, "ComputerName");
  const database = tagValue(xml, "Database");
  const user = tagValue(xml, "User");
  const password = tagValue(xml, "Password");
  if (!computer || !database || !user) return null;
  return { ...addressOf(computer), database, user, ...(password && { password }) };
}

function tagValue(xml: string, tag: string): string {
  const [, value = ""] = new RegExp(`<${tag}>\\s*([^<]*?)\\s*</${tag}>`, "i").exec(xml) ?? [];
  return decodeEntities(value);
}

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function decodeEntities(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(amp|lt|gt|quot|apos));/gi, (whole, hex, decimal, name) => {
    if (name) return ENTITIES[name] ?? whole;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

/** "SERVER" or "SERVER:3307". */
function addressOf(computer: string): { host: string; port: number } {
  const colon = computer.lastIndexOf(":");
  const port = Number(computer.slice(colon + 1));
  return colon > 0 && Number.isInteger(port) && port >= 1 && port <= 65_535
    ? { host: computer.slice(0, colon), port }
    : { host: computer, port: OD_DEFAULT_MYSQL_PORT };
}
