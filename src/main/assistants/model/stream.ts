// Puts a streamed reply together from its events.
import { parseJsonObject } from "../../../shared/json.ts";
import { oneLine } from "../../../shared/text.ts";
import { type ContentBlock, isBlankText, textsOf } from "./messages.ts";

export interface Usage {
  input_tokens?: number;
  output_tokens?: number;
}

export interface StreamEvent {
  type?: string;
  index?: number;
  message?: { usage?: Usage };
  content_block?: { type?: string; text?: string; id?: string; name?: string };
  delta?: { type?: string; text?: string; partial_json?: string; stop_reason?: string };
  usage?: Usage;
  error?: { message?: string };
}

/** The lists go by the stream's own block index. */
export interface StreamState {
  blocks: ContentBlock[];
  toolJson: string[];
  /** The text that a block began with, which its first delta may bring again. */
  pendingSeed: (string | undefined)[];
  dropped: boolean[];
  inputTokens: number;
  outputTokens: number;
  /** The service has said that nothing more comes. */
  ended: boolean;
  stopReason?: string;
}

type OnText = (text: string) => void;

const REPEAT_MIN_CHARS = 24;

export function createStreamState(): StreamState {
  return { blocks: [], toolJson: [], pendingSeed: [], dropped: [], inputTokens: 0, outputTokens: 0, ended: false };
}

export function reduceStreamEvent(state: StreamState, event: StreamEvent, onText: OnText): void {
  const { index = 0, delta } = event;
  switch (event.type) {
    case "message_start":
      state.inputTokens = event.message?.usage?.input_tokens ?? state.inputTokens;
      state.outputTokens = event.message?.usage?.output_tokens ?? state.outputTokens;
      break;
    case "content_block_start":
      startBlock(state, index, event.content_block ?? {}, onText);
      break;
    case "content_block_delta":
      if (delta?.type === "text_delta") addText(state, index, delta.text ?? "", onText);
      if (delta?.type === "input_json_delta") {
        state.toolJson[index] = (state.toolJson[index] ?? "") + (delta.partial_json ?? "");
      }
      break;
    case "content_block_stop": {
      const block = state.blocks[index];
      if (block?.type === "tool_use") block.input = parseJsonObject(state.toolJson[index] ?? "") ?? {};
      break;
    }
    case "message_delta":
    case "message_stop":
      state.outputTokens = event.usage?.output_tokens ?? state.outputTokens;
      state.stopReason = delta?.stop_reason ?? state.stopReason;
      state.ended = true;
      break;
    case "error":
      throw new Error(`Anthropic stream error: ${event.error?.message ?? "unknown"}`);
  }
}

export function collectStreamBlocks({ blocks }: StreamState): ContentBlock[] {
  return blocks.filter((block) => !isBlankText(block));
}

/** Whether a text block opens with what this reply has said already. */
export function isRepeatedSeed({ blocks }: StreamState, seed: string): boolean {
  const folded = oneLine(seed);
  return folded.length >= REPEAT_MIN_CHARS && oneLine(textsOf(blocks).join("")).includes(folded);
}

function startBlock(state: StreamState, index: number, start: StreamEvent["content_block"] & {}, onText: OnText): void {
  if (start.type === "tool_use") {
    state.blocks[index] = { type: "tool_use", id: start.id ?? "", name: start.name ?? "", input: {} };
    state.toolJson[index] = "";
  } else if (start.type === "text") {
    state.dropped[index] = isRepeatedSeed(state, start.text ?? "");
    const seed = state.dropped[index] ? "" : (start.text ?? "");
    state.blocks[index] = { type: "text", text: seed };
    state.pendingSeed[index] = seed;
    if (seed) onText(seed);
  }
}

function addText(state: StreamState, index: number, text: string, onText: OnText): void {
  const block = state.blocks[index];
  if (block?.type !== "text" || state.dropped[index]) return;
  const fresh = text === state.pendingSeed[index] ? "" : text;
  state.pendingSeed[index] = undefined;
  block.text += fresh;
  if (fresh) onText(fresh);
}
