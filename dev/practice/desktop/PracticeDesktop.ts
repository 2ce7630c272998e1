import type { ChildProcess } from "node:child_process";
import { basename } from "node:path";
import type {
  Desktop,
  PowerShellRun,
  RegistryData,
  RegistryPath,
  ScreenRect,
  SignatureReport,
} from "../../../src/main/platform/contract.ts";
import { credentialsInMemory } from "../../../src/main/platform/emptyDesktop.ts";
import type { Face, OtherPrograms } from "../../electron/desk/otherPrograms.ts";
import { faceOf, isPms, placeOnSchedule } from "./faces.ts";
import { PracticeInput } from "./layers/PracticeInput.ts";
import { type MicrophoneLevel, PracticeMicrophone } from "./PracticeMicrophone.ts";
import { signatureOf } from "./signatures.ts";
import { SOFTWARE, SOFTWARE_NAMES, type SoftwareName, type SoftwareWindow } from "./software.ts";

/** How a program's start goes: its windows come after this time, or Windows refuses it in these words. */
type ProgramStart = { windowsAfterMs: number } | { refused: string };

/**
 * A desktop in memory. The program asks it what it would ask of Windows; a test, or whoever tries the program out,
 * opens windows, starts processes and acts as the person at the workstation. Everything a test calls takes and answers
 * plain data, so that it works from another process as well. Processes, windows and input are the `layers/` under it;
 * this one adds what is installed: the clinic's software, the registry, PowerShell and the microphone.
 */
export class PracticeDesktop extends PracticeInput implements Desktop, OtherPrograms {
  readonly available = true;
  readonly credentials = credentialsInMemory();

  #scriptAnswers: { part: string; output: string }[] = [];
  #scriptsRun = 0;
  #registry: { key: string; name: string; data: RegistryData }[] = [];
  #programStart: ProgramStart = { windowsAfterMs: 2000 };
  #microphone = new PracticeMicrophone((key, name, data) => this.setRegistryValue(key, name, data));
  /** The patient whose chart lies over the schedule. */
  #chart: number | null = null;

  // What a test does.

  openSoftware(name: SoftwareName): void {
    const rect = { x: 0, y: 0, width: 1920, height: 1040 };
    if (!this.software()[name]) for (const window of SOFTWARE[name]) this.openWindow({ ...window, rect });
  }

  closeSoftware(name: SoftwareName): void {
    for (const { pid, exe } of this.processes()) if (isPartOf(name, exe)) this.endProcess(pid);
  }

  /** Which of them show a window. */
  software(): Record<string, boolean> {
    const shown = this.windows.map(({ pid }) => this.processExeName(pid));
    return Object.fromEntries(SOFTWARE_NAMES.map((name) => [name, shown.some((exe) => isPartOf(name, exe))]));
  }

  /** Open Dental shows this patient, such as "Roe, Alex - 1234", or none. */
  showPatient(patient: string | null): void {
    const window = this.windows.find(({ title }) => title.startsWith("Open Dental"));
    if (!window) throw new Error("The practice's desktop has no window of Open Dental");
    window.title = patient ? `Open Dental {Admin} - ${patient}` : "Open Dental {Admin}";
  }

  letProgramsStart(how: ProgramStart): void {
    this.#programStart = how;
  }

  setRegistryValue(key: RegistryPath, name: string, data: RegistryData): void {
    this.#registry.unshift({ key, name, data });
  }

  /** What PowerShell prints for a script that contains this text. */
  answerScript(part: string, output: string): void {
    this.#scriptAnswers.unshift({ part, output });
  }

  /** How often PowerShell was started. */
  scriptsRun(): number {
    return this.#scriptsRun;
  }

  /** Another program takes the microphone, or lets go of it. */
  holdMicrophone(exe: string, held = true): void {
    this.#microphone.hold(exe, held);
  }

  /** As the switch in Windows' privacy settings does. */
  denyMicrophone(denied = true): void {
    this.#microphone.deny(denied);
  }

  changeMicrophone(change: Partial<MicrophoneLevel>): void {
    this.#microphone.change(change);
  }

  /** The watcher of the microphone's level dies in the middle of a line. */
  endMicWatcher(): void {
    this.#microphone.tellWatcher("die");
  }

  // What the desk shows, and the engine does.

  faces(): Face[] {
    return this.#onScreen()
      .map(({ title, rect }) => ({ rect, svg: faceOf(title, rect, this.#chart) }))
      .reverse();
  }

  placeInPms(patient: number | null): { x: number; y: number } | null {
    const pms = this.#onScreen().find(({ title }) => isPms(title));
    return pms ? placeOnSchedule(pms.rect, patient) : null;
  }

  showChart(patient: number | null): void {
    this.#chart = patient;
  }

  // What the program asks.

  /** Runs no file, whatever the path: the process is one in memory, like all others here. */
  async startProgram(exePath: string): Promise<void> {
    const how = this.#programStart;
    if ("refused" in how) throw new Error(how.refused);
    const exe = basename(exePath);
    const pid = this.startProcess({ exe });
    const name = SOFTWARE_NAMES.find((each) => isPartOf(each, exe));
    setTimeout(() => name && this.processExeName(pid) && this.openSoftware(name), how.windowsAfterMs).unref();
  }

  async signatureReport(path: string): Promise<SignatureReport | null> {
    return signatureOf(path);
  }

  registryValue(key: RegistryPath, name: string): RegistryData | null {
    return this.#registry.find((value) => isSame(value.key, key) && isSame(value.name, name))?.data ?? null;
  }

  registryKeys(key: RegistryPath): string[] {
    const under = this.#registry.filter((value) => isSame(value.key.slice(0, key.length + 1), `${key}\\`));
    return [...new Set(under.map((value) => value.key.slice(key.length + 1).replace(/\\.*/, "")))].sort();
  }

  /** The one script that stays is the mic guard's. */
  startPowerShell(scriptFile: string): ChildProcess {
    return this.#microphone.startWatcher(scriptFile);
  }

  async runPowerShell(script: string, run?: PowerShellRun): Promise<string> {
    this.#scriptsRun += 1;
    const answer = this.#scriptAnswers.find(({ part }) => script.includes(part));
    if (answer) return answer.output;
    const browsers = run?.inputs?.CORVANE_BROWSER_WINDOWS?.split(",");
    if (!browsers) throw new Error("The practice's desktop has no answer for this PowerShell script");
    return JSON.stringify(Object.fromEntries(browsers.map((hwnd) => [hwnd, [this.find(hwnd)?.address ?? ""]])));
  }

  /** The other programs' windows that can be seen, topmost first. */
  #onScreen(): { title: string; rect: ScreenRect }[] {
    return this.windows.flatMap(({ own, visible, minimised, title, rect }) =>
      !own && visible && !minimised && rect ? [{ title, rect }] : [],
    );
  }
}

function isPartOf(name: SoftwareName, exe: string | null): boolean {
  return SOFTWARE[name].some((window: SoftwareWindow) => window.exe === exe);
}

/** The registry doesn't mind case. */
function isSame(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}
