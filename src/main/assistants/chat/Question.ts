import type { UiTurn } from "../../../shared/channels/chat.ts";
import { callAnthropic, costUsd, type ModelCall } from "../model/callAnthropic.ts";
import type { AdvisorLane } from "../model/lane.ts";
import { type ContentBlock, isBlankText, type ModelMessage, textsOf } from "../model/messages.ts";

export interface Conversation {
  /** As the person sees it. */
  uiTurns: UiTurn[];
  /** As the model is sent it. */
  apiMessages: ModelMessage[];
  sessionCostUsd: number;
  turnsUsed: number;
  /** How many turns stood there at the last change. What was asked for by then has been done. */
  turnsAtLastChange: number;
}

/** One question while it is being answered: what it adds to its conversation, and what it costs. */
export class Question {
  readonly text: string;
  /** Aborted when the chat is reset or replaced. From then on nothing more may be done for this question. */
  readonly voided: AbortSignal;
  /** The tools that have changed something for it, or may have. */
  readonly changedBy = new Set<string>();
  readonly #lane: AdvisorLane;
  readonly #conversation: Conversation;
  readonly #before: { turns: number; messages: number };
  readonly #spent = { inputTokens: 0, outputTokens: 0 };

  constructor(text: string, lane: AdvisorLane, conversation: Conversation, voided: AbortSignal) {
    this.text = text;
    this.voided = voided;
    this.#lane = lane;
    this.#conversation = conversation;
    this.#before = { turns: conversation.uiTurns.length, messages: conversation.apiMessages.length };
  }

  /** What the person has said since the last change. */
  get asked(): string[] {
    const { uiTurns, turnsAtLastChange } = this.#conversation;
    return uiTurns.slice(turnsAtLastChange).flatMap(({ role, content }) => (role === "user" ? [content] : []));
  }

  /** The tool has changed something, or may have. */
  noteChange(toolName: string): void {
    this.changedBy.add(toolName);
    this.#conversation.turnsAtLastChange = this.#conversation.uiTurns.length;
  }

  /** Puts the question itself into the conversation. */
  begin(): void {
    this.show({ role: "user", content: this.text });
    this.tell({ role: "user", content: this.text });
  }

  show(turn: UiTurn): void {
    this.#conversation.uiTurns.push(turn);
  }

  showTexts(blocks: ContentBlock[]): void {
    for (const text of textsOf(blocks)) this.show({ role: "assistant", content: text.trim() });
  }

  /** Adds to what the model is sent. */
  tell(message: ModelMessage): void {
    this.#conversation.apiMessages.push(message);
  }

  /**
   * Sends the conversation, adds the reply to it, and answers the reply's blocks without the blank ones. The service
   * would refuse every later question for an empty message, so `ifEmpty` is stored in its place. Throws when voided.
   */
  async callModel(call: Omit<ModelCall, "lane" | "messages">, ifEmpty: string): Promise<ContentBlock[]> {
    this.voided.throwIfAborted();
    const reply = await callAnthropic({ ...call, lane: this.#lane, messages: this.#conversation.apiMessages });
    this.voided.throwIfAborted();
    this.#spent.inputTokens += reply.inputTokens;
    this.#spent.outputTokens += reply.outputTokens;
    const blocks = reply.blocks.filter((block) => !isBlankText(block));
    this.tell({ role: "assistant", content: blocks.length > 0 ? blocks : [{ type: "text", text: ifEmpty }] });
    return blocks;
  }

  /** Counts the question as answered. */
  finish(reply: string) {
    const conversation = this.#conversation;
    const costUsdThisTurn = costUsd(this.#spent);
    conversation.sessionCostUsd += costUsdThisTurn;
    conversation.turnsUsed += 1;
    return { reply, costUsdThisTurn, sessionCostUsd: conversation.sessionCostUsd, turnsUsed: conversation.turnsUsed };
  }

  /** Leaves the conversation as if it had never been asked. */
  takeBack(): void {
    this.#conversation.uiTurns.length = this.#before.turns;
    this.#conversation.apiMessages.length = this.#before.messages;
  }
}
