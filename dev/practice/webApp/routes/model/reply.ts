// A scripted reply, and how it goes over the wire: whole, or as a stream of events.
import { randomUUID } from "node:crypto";
import { setImmediate as nextTurn, setTimeout as pause } from "node:timers/promises";
import type { ContentBlock } from "../../../../../src/main/assistants/model/messages.ts";

export interface Reply {
  /** One text block each. */
  says?: string | string[];
  calls?: [tool: string, input: unknown][];
  /** The service ends the reply for this reason, though its last call may look whole. */
  cutShortBy?: "max_tokens" | "refusal" | "model_context_window_exceeded";
  /** Refuses the request with this status. */
  status?: number;
  /** The stream ends before the reply has; a whole reply ends in the middle of its text. */
  breaksOff?: true;
  /** A relay on the way puts all events of a stream into one frame. */
  inOneFrame?: true;
  /** Every byte travels alone. */
  splitsBytes?: true;
  /** Between two events of a stream, so that a person sees it being written. */
  pauseMs?: number;
  /** The reply waits for this. */
  after?: Promise<unknown>;
}

export const call = (tool: string, input: object, says?: string): Reply => ({ says, calls: [[tool, input]] });

/** Of every reply: 0.01 US dollars. */
const USAGE = { input_tokens: 1000, output_tokens: 200 };

export function respond(reply: Reply, streamed: boolean): Response {
  const { says = [], calls = [], cutShortBy, breaksOff, inOneFrame } = reply;
  const content = [
    ...[says].flat().map((text) => ({ type: "text", text })),
    ...calls.map(([name, input]) => ({ type: "tool_use", id: `toolu_${randomUUID()}`, name, input })),
  ] as ContentBlock[];
  const stop_reason = cutShortBy ?? (calls.length > 0 ? "tool_use" : "end_turn");
  if (!streamed) {
    const whole = JSON.stringify({ type: "message", role: "assistant", content, stop_reason, usage: USAGE });
    return send([breaksOff ? whole.slice(0, whole.length / 2) : whole], "application/json", reply);
  }
  const ending = [
    { type: "message_delta", delta: { stop_reason }, usage: { output_tokens: USAGE.output_tokens } },
    { type: "message_stop" },
  ];
  const events = [
    { type: "message_start", message: { usage: { ...USAGE, output_tokens: 1 } } },
    { type: "ping" },
    ...content.flatMap(eventsOf),
    ...(breaksOff ? [] : ending),
  ];
  const lines = events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n`);
  const frames = inOneFrame ? [...lines, "\n"] : lines.map((event) => `${event}\n`);
  return send(frames, "text/event-stream", reply);
}

function eventsOf(block: ContentBlock, index: number) {
  const pieces = (text: string) => text.match(/.{1,12}/gsu) ?? [];
  const [content_block, deltas] =
    block.type === "text"
      ? [{ ...block, text: "" }, pieces(block.text).map((text) => ({ type: "text_delta", text }))]
      : [
          { ...block, input: {} },
          pieces(JSON.stringify(block.input)).map((partial_json) => ({ type: "input_json_delta", partial_json })),
        ];
  return [
    { type: "content_block_start", index, content_block },
    ...deltas.map((delta) => ({ type: "content_block_delta", index, delta })),
    { type: "content_block_stop", index },
  ];
}

function send(frames: string[], type: string, { splitsBytes, pauseMs }: Reply): Response {
  const whole = frames.map((text) => Buffer.from(text));
  const chunks = splitsBytes ? Array.from(Buffer.concat(whole), (byte) => Buffer.of(byte)) : whole;
  const body = new ReadableStream({
    async pull(stream) {
      await (pauseMs ? pause(pauseMs) : nextTurn());
      if (chunks.length > 0) stream.enqueue(chunks.shift());
      else stream.close();
    },
  });
  return new Response(body, { headers: { "content-type": type } });
}
