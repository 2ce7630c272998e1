import type { ChildProcess } from "node:child_process";
import type { CuaLane } from "../../../shared/runs/lane.ts";
import { hasEnded } from "../../platform/processes.ts";
import { noteAgentInput } from "../../webApp/presence.ts";
import { LineReader } from "../output/LineReader.ts";
import { extractAgenticLogPath, parseLaneEvent } from "../output/stepLines.ts";
import { Tail } from "../output/Tail.ts";
import { isWatchLine } from "../output/watchLines.ts";

const STDERR_KEPT = 65_536;
/** Far beyond any result; an engine that floods its output must not take the program down. */
const STDOUT_KEPT = 64 * 1024 * 1024;
const CHARS_PER_TURN = 4096;

interface Listeners {
  /** Every piece of standard error as it came. */
  onStderr(text: string): void;
  /** True keeps a line from the run's caller. */
  takeLine(line: string): boolean;
  onLine(line: string): void;
}

/** Everything that an engine says, and what it does on screen as far as it tells. */
export class Hearing {
  agenticLogPath: string | undefined;
  lane: CuaLane | null = null;
  /** The engine's own use of mouse or keyboard that has begun and not ended. */
  isActing = false;
  agentActionCount = 0;
  lastAgentActionAt: number | undefined;

  readonly #listeners: Listeners;
  readonly #stdout = new Tail(STDOUT_KEPT);
  readonly #stderr = new Tail(STDERR_KEPT);
  readonly #lines = new LineReader((line) => this.#take(line));

  constructor(listeners: Listeners) {
    this.#listeners = listeners;
  }

  listenTo(child: ChildProcess): void {
    child.stdout?.setEncoding("utf8").on("data", (text: string) => this.#stdout.add(text));
    child.stderr?.setEncoding("utf8").on("data", (arrived: string) => {
      const text = shareOfThisTurn(child, arrived);
      this.#listeners.onStderr(text);
      this.#lines.push(text);
    });
  }

  /** Hands over a last line that never got its end. */
  close(): void {
    const rest = this.#lines.end();
    if (rest && !isWatchLine(rest)) this.#pass(rest);
  }

  get stdout(): string {
    return this.#stdout.text;
  }

  /** The last lines of standard error, without those meant for the overlay alone. */
  get stderr(): string {
    return this.#stderr.text;
  }

  #take(line: string): void {
    if (line.includes("[input-flight-")) this.#noteInputFlight(line);
    if (line.includes("[lane]")) this.lane = parseLaneEvent(line) ?? this.lane;
    if (!this.#listeners.takeLine(line) && !isWatchLine(line)) this.#pass(line);
  }

  #pass(line: string): void {
    this.#stderr.add(`${line}\n`);
    this.agenticLogPath = extractAgenticLogPath(line) ?? this.agenticLogPath;
    this.#listeners.onLine(line);
  }

  #noteInputFlight(line: string): void {
    noteAgentInput();
    this.isActing = line.includes("[input-flight-start]");
    if (!this.isActing) return;
    this.agentActionCount += 1;
    this.lastAgentActionAt = Date.now();
  }
}

/**
 * Node hands a flood over in one go, and a person's Esc would wait behind it. So while the engine lives, all but the
 * first lines are put back for the event loop's next turn.
 */
function shareOfThisTurn(engine: ChildProcess, text: string): string {
  const { stderr } = engine;
  if (!stderr || text.length < CHARS_PER_TURN || hasEnded(engine)) return text;
  const cut = text.indexOf("\n", CHARS_PER_TURN) + 1 || text.length;
  stderr.pause().unshift(text.slice(cut), "utf8");
  setImmediate(() => stderr.resume());
  return text.slice(0, cut);
}
