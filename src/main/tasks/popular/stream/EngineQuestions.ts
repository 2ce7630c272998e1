import type { ChildProcess } from "node:child_process";
import { isJsonObject, parseJson } from "../../../../shared/json.ts";
import { despite } from "../../../base/despite.ts";
import { discardFiles } from "../../../base/files/folders.ts";
import { writeForNow } from "../../../base/files/wholeFile.ts";
import { every } from "../../../base/time/timing.ts";
import { fieldText } from "../../../engine/rows/engineRow.ts";
import { hearEscWhileWaiting } from "../../../overlay/activity/escWhileWaiting.ts";
import { answerTypingActive } from "../../../overlay/window/keyboard.ts";
import type { PmsScreen } from "../../screen/pmsScreen.ts";
import type { StepTimeline } from "../../screen/StepTimeline.ts";
import type { TaskRun } from "../TaskRun.ts";
import { rememberScope } from "./rememberedScope.ts";

const MARKER = "[ask-user] ";
const ANSWER_WAIT_MS = 115_000;
const ANSWER_MAX_LENGTH = 500;
const TYPING_MARKER_MS = 3000;

interface Question {
  question: string;
  options: string[];
  topic: unknown;
}

/** Puts the engine's questions to the person, on the overlay and on the page, and hands it the first answer. */
export class EngineQuestions {
  readonly #run: TaskRun;
  readonly #screen: PmsScreen;
  readonly #timeline: StepTimeline;
  /** Null once it has exited. */
  #engine: ChildProcess | null = null;
  /** Ends the question that is open. */
  #withdraw: (() => void) | null = null;

  constructor(run: TaskRun, screen: PmsScreen, timeline: StepTimeline) {
    this.#run = run;
    this.#screen = screen;
    this.#timeline = timeline;
  }

  listenTo(engine: ChildProcess): void {
    this.#engine = engine;
    engine.once("exit", () => this.close());
  }

  /** Whether the line was a question, also one that can't be put. */
  take(line: string): boolean {
    const at = line.indexOf(MARKER);
    const question = at < 0 ? null : parseQuestion(line.slice(at + MARKER.length));
    if (question && this.#engine) void this.#ask(question);
    return at >= 0;
  }

  /** Nobody is left to take an answer. */
  close(): void {
    this.#engine = null;
    this.#withdraw?.();
  }

  async #ask(asked: Question): Promise<void> {
    this.#withdraw?.();
    const withdrawn = new AbortController();
    const stopMarking = this.#markTyping();
    // A call's card has no buttons, and no monitor listens while a question is up.
    const stopHearingEsc = this.#screen.overlay.supportsSettle ? null : hearEscWhileWaiting();
    const end = () => {
      this.#withdraw = null;
      withdrawn.abort();
      stopMarking();
      stopHearingEsc?.();
      this.#timeline.asking = false;
      this.#run.tell({ kind: "question_resolved" });
    };
    this.#withdraw = end;
    this.#show(asked);
    const typed = await this.#screen.overlay.waitForAnswer(ANSWER_WAIT_MS, { withdrawn: withdrawn.signal });
    if (withdrawn.signal.aborted) return;
    const answer = oneLine(typed ?? "");
    if (answer) this.#handOver(asked, answer);
    end();
    this.#screen.resumeSteps();
  }

  #show({ question, options }: Question): void {
    const headline = `${this.#run.cfg.displayName} — the agent needs your input`;
    this.#timeline.asking = true;
    this.#screen.endSteps();
    this.#screen.overlay.setState({ kind: "question", headline, question, options, allowCustom: true });
    this.#run.tell({ kind: "question", question, options });
  }

  /** The engine waits longer for a person who is typing. Answers how to stop telling it. */
  #markTyping(): () => void {
    const marker = `${this.#run.files.answer}.typing`;
    const stop = every(TYPING_MARKER_MS, () => {
      if (answerTypingActive()) this.#attempt("typing marker write", () => writeForNow(marker, String(Date.now())));
    });
    return () => {
      stop();
      discardFiles(marker);
    };
  }

  /** By both ways, since either may fail. */
  #handOver({ question, topic }: Question, answer: string): void {
    const { cfg, files } = this.#run;
    this.#timeline.addAnswer(question, answer);
    this.#attempt("answer file write", () => writeForNow(files.answer, answer));
    if (this.#engine?.stdin?.writable) this.#engine.stdin.write(`ANSWER ${answer}\n`);
    if (topic === "scope") this.#attempt("scope save", () => rememberScope(cfg, answer));
  }

  #attempt(what: string, work: () => void): void {
    despite(`popular:${this.#run.cfg.taskId}`, `${what} failed`, work);
  }
}

function parseQuestion(text: string): Question | null {
  const sent = parseJson(text);
  if (!isJsonObject(sent) || !Array.isArray(sent.options)) return null;
  const question = fieldText(sent.question);
  const options = sent.options.map(fieldText).filter(Boolean);
  return question && options.length >= 2 ? { question, options, topic: sent.topic } : null;
}

/** A second line would reach the engine as a command of its own. */
function oneLine(answer: string): string {
  return answer
    .replace(/[\r\n]+/g, " ")
    .trim()
    .slice(0, ANSWER_MAX_LENGTH);
}
