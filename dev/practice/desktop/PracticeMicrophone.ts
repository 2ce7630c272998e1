import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import type { RegistryData, RegistryPath } from "../../../src/main/platform/contract.ts";

const CONSENT = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\microphone";
const DESKTOP_PROGRAMS = `${CONSENT}\\NonPackaged` as const;

type WriteRegistry = (key: RegistryPath, name: string, data: RegistryData) => void;

/** The microphone as Windows' sound settings show it. */
export interface MicrophoneLevel {
  /** Null when none is plugged in. */
  device: string | null;
  volumePercent: number;
  muted: boolean;
}

/** What Windows knows of the microphone: who uses it, who may, and how loud it is. Its sound comes from `sound/`. */
export class PracticeMicrophone {
  #level: MicrophoneLevel = { device: "Microphone (Salle de soins, côté fenêtre)", volumePercent: 100, muted: false };
  readonly #note: WriteRegistry;
  #watcher: ChildProcess | null = null;

  constructor(note: WriteRegistry) {
    this.#note = note;
  }

  hold(exe: string, held: boolean): void {
    const now = (BigInt(Date.now()) + 11_644_473_600_000n) * 10_000n;
    const program = `${DESKTOP_PROGRAMS}\\C:#Program Files#${exe}` as const;
    this.#note(program, "LastUsedTimeStart", now);
    this.#note(program, "LastUsedTimeStop", held ? 0n : now);
  }

  deny(denied: boolean): void {
    this.#note(DESKTOP_PROGRAMS, "Value", denied ? "Deny" : "Allow");
  }

  change(change: Partial<MicrophoneLevel>): void {
    this.#level = { ...this.#level, ...change };
    this.tellWatcher(this.#level);
  }

  /** In place of PowerShell: a child that reads the script's numbers and prints the script's lines. */
  startWatcher(scriptFile: string): ChildProcess {
    const script = readFileSync(scriptFile, "ascii");
    const numbers = ["Floor", "Target", "Seconds"].map((name) => new RegExp(`\\$${name} = (\\d+)`).exec(script)?.[1]);
    this.#watcher = spawn(process.execPath, ["-e", `(${watch})(${numbers}, ${JSON.stringify(this.#level)})`], {
      env: { ...process.env, ELECTRON_RUN_AS_NODE: "1" },
      stdio: ["ignore", "pipe", "pipe", "ipc"],
    });
    return this.#watcher.on("message", (corrected: MicrophoneLevel) => {
      this.#level = corrected;
    });
  }

  tellWatcher(order: MicrophoneLevel | "die"): void {
    this.#watcher?.send(order, () => {});
  }
}

/** Runs in the child, as text. It looks at once after a change, so that no test waits for the next round. */
function watch(floor: number, target: number, seconds: number, first: MicrophoneLevel): void {
  let level = first;
  const print = (line: object) => process.stdout.write(`${JSON.stringify(line)}\r\n`);
  const look = () => {
    if (level.device === null) return print({ kind: "error", message: "No microphone was found (0x80070490)" });
    const read = level;
    const corrected = read.volumePercent < floor || read.muted;
    if (corrected) {
      level = { ...read, volumePercent: target, muted: false };
      process.send?.(level);
    }
    return print({ kind: "status", ...read, corrected });
  };
  process.on("message", (order: MicrophoneLevel | "die") => {
    if (order === "die") {
      process.stderr.write("The watcher was told to die.\n");
      process.stdout.write('{"kind":"status","corrected":true,"dev', () => process.exit(1));
    } else {
      level = order;
      look();
    }
  });
  process.on("disconnect", () => process.exit());
  setInterval(look, seconds * 1000);
  look();
}
