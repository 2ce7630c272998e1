// A question of the model's, with buttons for its answers. One waits at a time.
import { randomUUID } from "node:crypto";
import type { AskUserQuestion } from "../../../shared/channels/clinic/askAnything.ts";
import { textOr } from "../../../shared/json.ts";
import { cut } from "../../../shared/text.ts";
import { seenInput, type ToolInput } from "../chat/tools.ts";
import { type AskToolResult, answered } from "./tools/tool.ts";

type Resolution = { answered: true; choice: string } | { answered: false; note: string };

const QUESTION_TIMEOUT_MS = 120_000;
const QUESTION_DISMISSED_NOTE =
  "the user did not pick an option — continue sensibly in prose; do not re-ask the same question";
const DISMISSED: Resolution = { answered: false, note: QUESTION_DISMISSED_NOTE };

let questionSink: { publish(question: AskUserQuestion): void } | null = null;
let pending: (AskUserQuestion & { settle(resolution: Resolution): void }) | null = null;

export function setAskAnythingQuestionSink(sink: typeof questionSink): void {
  questionSink = sink;
}

export async function runAskUserQuestion(given: ToolInput): Promise<AskToolResult> {
  const input = seenInput(given);
  const fitted = (text: unknown, max: number) => cut(textOr(text, "").trim(), max).trimEnd();
  const offered = Array.isArray(input.options) ? input.options.map((option) => fitted(option, 80)) : [];
  return answered(await put(fitted(input.question, 300), offered.filter(Boolean).slice(0, 5)));
}

/** Null dismisses the question. What is none of its options leaves it waiting. */
export function answerAskAnythingQuestion(id: string, choice: string | null): void {
  if (pending?.id !== id) return;
  if (choice === null) pending.settle(DISMISSED);
  else if (pending.options.includes(choice.trim())) pending.settle({ answered: true, choice: choice.trim() });
}

export function dismissAskUserQuestion(): void {
  pending?.settle(DISMISSED);
}

async function put(question: string, options: string[]): Promise<Resolution> {
  if (!question || options.length < 2) return { answered: false, note: "invalid ask_user call — ask in prose instead" };
  if (!questionSink) return DISMISSED;
  if (pending) return { answered: false, note: "a question is already awaiting the user — ask one at a time" };
  return new Promise((resolve) => {
    const asked = { id: randomUUID(), question, options };
    const timer = setTimeout(dismissAskUserQuestion, QUESTION_TIMEOUT_MS).unref();
    pending = {
      ...asked,
      settle(resolution) {
        clearTimeout(timer);
        pending = null;
        resolve(resolution);
      },
    };
    try {
      questionSink?.publish(asked);
    } catch {
      dismissAskUserQuestion();
    }
  });
}
