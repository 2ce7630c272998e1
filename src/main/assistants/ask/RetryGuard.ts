import type { ToolUseBlock } from "../model/messages.ts";

const MAX_IDENTICAL_TOOL_REPEATS = 6;
const WRITE_TOOL_NAMES = [
  "append_clinical_note",
  "reschedule_appointment",
  "send_sms_now",
  "run_pms_workflow",
  "execute_pms_write",
];

const ALREADY_RAN = {
  result:
    "This identical call already ran in this question, and its result is above. Do not call it again: that only repeats the work, and would relaunch an on-screen task for nothing. Answer from that result, try a different query, or say what is missing.",
  notice: "Skipped a repeat of a step that already ran.",
  note: "retry-guard: identical already-succeeded call short-circuited",
};

const ALREADY_FAILED = {
  result:
    "This identical call already failed in this question. Do not call it again. Answer from what you have, or say briefly what could not be retrieved and suggest one next step, such as a different query.",
  notice: "Skipped a repeat of a step that already failed.",
  note: "retry-guard: identical failing call short-circuited",
};

/** Within one question no call runs twice. Only a read may, after something has changed. */
export class RetryGuard {
  readonly #calls = new Map<string, { name: string; ok: boolean }>();
  #repeats = 0;

  /** The model only goes round in circles. */
  get isSpent(): boolean {
    return this.#repeats >= MAX_IDENTICAL_TOOL_REPEATS;
  }

  /** What is said in place of running a repeat; null for a call that is to run. */
  skip(call: ToolUseBlock): typeof ALREADY_RAN | null {
    const earlier = this.#calls.get(signatureOf(call));
    if (!earlier) return null;
    this.#repeats += 1;
    return earlier.ok ? ALREADY_RAN : ALREADY_FAILED;
  }

  remember(call: ToolUseBlock, ok: boolean): void {
    this.#calls.set(signatureOf(call), { name: call.name, ok });
    if (!WRITE_TOOL_NAMES.includes(call.name)) return;
    for (const [signature, { name }] of this.#calls) {
      if (!WRITE_TOOL_NAMES.includes(name)) this.#calls.delete(signature);
    }
  }
}

function signatureOf({ name, input }: ToolUseBlock): string {
  return `${name}:${JSON.stringify(input)}`;
}
