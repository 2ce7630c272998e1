// What the assistants and the model service say to each other. The field names are the service's.

interface TextBlock {
  type: "text";
  text: string;
}

export interface ToolUseBlock {
  type: "tool_use";
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export interface ToolResultBlock {
  type: "tool_result";
  tool_use_id: string;
  content: string;
  is_error: boolean;
}

export type ContentBlock = TextBlock | ToolUseBlock;

export type ModelMessage =
  { role: "user"; content: string | (TextBlock | ToolResultBlock)[] } | { role: "assistant"; content: ContentBlock[] };

export interface ToolDefinition {
  name: string;
  description: string;
  input_schema: { type: "object"; properties: Record<string, object>; required?: string[] };
}

export interface ModelRequest {
  model: string;
  thinking: { type: "disabled" };
  max_tokens: number;
  system: string;
  messages: ModelMessage[];
  stream?: true;
  tools?: ToolDefinition[];
}

export interface ModelResponse {
  blocks: ContentBlock[];
  inputTokens: number;
  outputTokens: number;
}

export function textsOf(blocks: ContentBlock[]): string[] {
  return blocks.flatMap((block) => (block.type === "text" ? [block.text] : []));
}

export function toolUsesOf(blocks: ContentBlock[]): ToolUseBlock[] {
  return blocks.filter((block) => block.type === "tool_use");
}

/** The service refuses a conversation that holds one. */
export function isBlankText(block: ContentBlock): boolean {
  return block.type === "text" && !block.text?.trim();
}
