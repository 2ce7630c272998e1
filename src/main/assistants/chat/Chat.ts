import type { AskReply, AskStats, UiTurn } from "../../../shared/channels/chat.ts";
import { advisorUnavailableMessage, isAdvisorLaneLikelyAvailable, resolveAdvisorLane } from "../model/lane.ts";
import type { Conversation, Question } from "./Question.ts";

const STILL_WORKING = "Still working on your last question. Wait for it, or start a new chat.";
const WAS_RESET = "Session was reset mid-request (likely an auth change).";
const RE_ASK = `${WAS_RESET} Please re-ask.`;
const CHECK_FIRST = `${WAS_RESET} A change may have been made: check before you ask again.`;

/** What the chats of both assistants have in common: the conversation, its cost, and one question at a time. */
export class Chat {
  #conversation = emptyConversation();
  /** Voids the question that is being answered. */
  #answering: AbortController | null = null;

  get isAnswering(): boolean {
    return this.#answering !== null;
  }

  /** Hands the message to `answer`, unless it is refused. Whatever a voided question answers, the person is told so. */
  async ask(message: string, answer: (question: Question) => Promise<AskReply>): Promise<AskReply> {
    if (this.#answering) return { error: STILL_WORKING };
    const answering = new AbortController();
    const { signal } = answering;
    this.#answering = answering;
    try {
      const [lane, { Question }] = await Promise.all([resolveAdvisorLane(), import("./Question.ts")]);
      if (signal.aborted) return { error: RE_ASK };
      if (!lane) return { error: advisorUnavailableMessage(), disabled: true };
      if (!message.trim()) return { error: "Empty message — type something to ask." };
      const question = new Question(message.trim(), lane, this.#conversation, signal);
      const reply = await answer(question);
      if (!signal.aborted) return reply;
      return { error: question.changedBy.size > 0 ? CHECK_FIRST : RE_ASK };
    } finally {
      if (this.#answering === answering) this.#answering = null;
    }
  }

  reset(): void {
    this.#replace(emptyConversation());
  }

  /** Goes on from an earlier chat. What has been spent stays. */
  load(turns: Pick<UiTurn, "role" | "content">[]): void {
    const uiTurns = turns
      .map(({ role, content }) => ({ role, content: content.trim() }))
      .filter(({ role, content }) => content && role !== "tool");
    this.#replace({
      ...this.#conversation,
      uiTurns,
      turnsAtLastChange: uiTurns.length,
      apiMessages: uiTurns.map(({ role, content }) =>
        role === "user" ? { role, content } : { role: "assistant", content: [{ type: "text", text: content }] },
      ),
    });
  }

  getConversation(): UiTurn[] {
    return [...this.#conversation.uiTurns];
  }

  getStats(): AskStats {
    const { sessionCostUsd, turnsUsed } = this.#conversation;
    return { costUsd: sessionCostUsd, turnsUsed, available: isAdvisorLaneLikelyAvailable() };
  }

  /** A question under way keeps the conversation that it began in, so nothing of it gets into the next. */
  #replace(conversation: Conversation): void {
    this.#conversation = conversation;
    this.#answering?.abort();
    this.#answering = null;
  }
}

function emptyConversation(): Conversation {
  return { uiTurns: [], apiMessages: [], sessionCostUsd: 0, turnsUsed: 0, turnsAtLastChange: 0 };
}
