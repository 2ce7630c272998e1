import type { AskReply } from "../../../../shared/channels/chat.ts";
import { messageOf } from "../../../base/log.ts";
import type { Question } from "../../chat/Question.ts";
import { peek } from "../../chat/tools.ts";
import {
  type ContentBlock,
  type ToolDefinition,
  type ToolResultBlock,
  type ToolUseBlock,
  textsOf,
  toolUsesOf,
} from "../../model/messages.ts";
import { TOOL_DEFINITIONS } from "../tools/definitions.ts";
import { runTool } from "../tools/runTool.ts";
import type { FailureContext } from "../wizard/IntegrationOrchestrator.ts";
import { BUDGET_SPENT, buildSystemPrompt } from "./systemPrompt.ts";

const MAX_TOOL_ROUNDS = 12;
const MAX_OUTPUT_TOKENS = 6000;

const NO_ANSWER = "(no answer)";
const ASK_ENGINEERING = "Capture a screenshot and send it to engineering with what the wizard reported.";
const NO_ROOT_CAUSE = `I investigated but couldn't pin down a single root cause. ${ASK_ENGINEERING}`;
const SUMMARY_FAILED = `I investigated but the final summary call failed. ${ASK_ENGINEERING}`;

/** The work on one question: the model's rounds, the tools that it calls, and a summary when the rounds are spent. */
export class Investigation {
  readonly #question: Question;
  /** Asked for each call: a retry may have brought another failure. */
  readonly #systemPrompt: () => string;

  constructor(question: Question, failure: () => FailureContext | null) {
    this.#question = question;
    this.#systemPrompt = () => buildSystemPrompt(failure());
  }

  async answer(): Promise<AskReply> {
    this.#question.begin();
    try {
      return this.#question.finish((await this.#investigate()) ?? (await this.#sumUp()));
    } catch (thrown) {
      const error = `Advisor request failed: ${messageOf(thrown)}`;
      // The technician must see that a knob is turned.
      const applied = [...this.#question.changedBy];
      if (applied.length > 0) return { error: `${error} Already applied: ${applied.join(", ")}.` };
      this.#question.takeBack();
      return { error };
    }
  }

  /** The text of the round in which the model called no tool; null when no such round came. */
  async #investigate(): Promise<string | null> {
    for (let round = 1; round <= MAX_TOOL_ROUNDS; round += 1) {
      const blocks = await this.#callModel(NO_ANSWER, TOOL_DEFINITIONS);
      this.#question.showTexts(blocks);
      const calls = toolUsesOf(blocks);
      if (calls.length === 0) return textsOf(blocks).join("\n\n") || NO_ANSWER;
      const results: ToolResultBlock[] = [];
      for (const call of calls) results.push(await this.#run(call));
      this.#question.tell({ role: "user", content: results });
    }
    return null;
  }

  async #run({ id, name, input }: ToolUseBlock): Promise<ToolResultBlock> {
    const { voided } = this.#question;
    voided.throwIfAborted();
    const result = await runTool(name, input, voided);
    if (result.ok && result.applied) this.#question.noteChange(name);
    const content = result.ok ? result.content : `ERROR: ${result.error}`;
    this.#question.show({ role: "tool", content, toolName: name, toolResultPeek: peek(content) });
    return { type: "tool_result", tool_use_id: id, content, is_error: !result.ok };
  }

  async #sumUp(): Promise<string> {
    this.#question.tell({ role: "user", content: [{ type: "text", text: BUDGET_SPENT }] });
    let reply = SUMMARY_FAILED;
    try {
      const texts = textsOf(await this.#callModel(NO_ROOT_CAUSE));
      reply = texts.map((text) => text.trim()).join("\n\n") || NO_ROOT_CAUSE;
    } catch {
      this.#question.tell({ role: "assistant", content: [{ type: "text", text: reply }] });
    }
    this.#question.show({ role: "assistant", content: reply });
    return reply;
  }

  #callModel(ifEmpty: string, tools?: ToolDefinition[]): Promise<ContentBlock[]> {
    return this.#question.callModel({ maxTokens: MAX_OUTPUT_TOKENS, system: this.#systemPrompt(), tools }, ifEmpty);
  }
}
