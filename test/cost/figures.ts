// What the system says of a process, without disturbing it.
import { readdirSync, readFileSync } from "node:fs";

export const MIB = 1024 * 1024;

/** Of all its threads, and without its children's. */
export function processorMs(pid: number): number {
  const [user = "", system = ""] = statOf(pid).slice(11);
  return (Number(user) + Number(system)) * 10;
}

export function residentBytes(pid: number): number {
  return Number(/^VmRSS:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]) * 1024;
}

/** Its open files, pipes and sockets. */
export function handleCount(pid: number): number {
  return readdirSync(`/proc/${pid}/fd`).length;
}

export function childWith(pid: number, words: string): number | undefined {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").split(" ").filter(Boolean);
  return children.map(Number).find((child) => readOrEmpty(`/proc/${child}/cmdline`).includes(words));
}

export function isRunning(pid: number): boolean {
  return readOrEmpty(`/proc/${pid}/cmdline`) !== "";
}

/** The fields after its name, which may hold blanks. */
function statOf(pid: number): string[] {
  const line = readFileSync(`/proc/${pid}/stat`, "utf8");
  return line.slice(line.lastIndexOf(")") + 2).split(" ");
}

function readOrEmpty(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
