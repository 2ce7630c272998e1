import type { ModelMessage } from "../../../../../src/main/assistants/model/messages.ts";

/** Why the real service would refuse this conversation, if it would. It takes the roles in any order. */
export function faultOf(messages: ModelMessage[]): string | null {
  if (messages.length === 0) return "messages: at least one message is required";
  for (const [at, message] of messages.entries()) {
    if (message.content.length === 0) return `messages.${at}: all messages must have non-empty content`;
    if (blocksOf(message).some((block) => block.type === "text" && !block.text.trim())) {
      return `messages.${at}: text content blocks must contain non-whitespace text`;
    }
    const unanswered = callsIn(message).find((id) => !resultsIn(messages[at + 1]).includes(id));
    if (unanswered !== undefined) return `messages.${at}: tool_use without a tool_result after it: ${unanswered}`;
    const unasked = resultsIn(message).find((id) => !callsIn(messages[at - 1]).includes(id));
    if (unasked !== undefined) return `messages.${at}: tool_result without a tool_use before it: ${unasked}`;
  }
  return null;
}

export function blocksOf(message: ModelMessage | undefined) {
  const content = message?.content ?? [];
  return typeof content === "string" ? [{ type: "text" as const, text: content }] : [...content];
}

function callsIn(message: ModelMessage | undefined): string[] {
  return blocksOf(message).flatMap((block) => (block.type === "tool_use" ? [block.id] : []));
}

function resultsIn(message: ModelMessage | undefined): string[] {
  return blocksOf(message).flatMap((block) => (block.type === "tool_result" ? [block.tool_use_id] : []));
}
