import type { ModelMessage, ModelRequest } from "../../../../../src/main/assistants/model/messages.ts";
import { parseJsonObject } from "../../../../../src/shared/json.ts";
import type { Practice, ServerArea } from "../route.ts";
import { ASK_PLAYS } from "./askPlays.ts";
import { DOCTOR_PLAYS } from "./doctorPlays.ts";
import { blocksOf, faultOf } from "./faults.ts";
import type { Play } from "./play.ts";
import { type Reply, respond } from "./reply.ts";

/** The sample questions of each assistant. */
const PLAYS: Record<string, Play[]> = { ask: ASK_PLAYS, doctor: DOCTOR_PLAYS };

/** The model service, straight and behind the web app's proxy. It says what it was scripted to, or plays a sample. */
export class ModelService implements ServerArea {
  readonly buildSettings;
  /** Every request that had a key or a token. */
  readonly requests: (ModelRequest & { lane: "local" | "cloud" })[] = [];
  readonly #script: Reply[] = [];

  constructor({ origin }: Practice) {
    this.buildSettings = { modelServiceOrigin: origin };
  }

  /** The next replies, in their order, in place of those not yet given. */
  script(...replies: Reply[]): void {
    this.#script.splice(0, Infinity, ...replies);
  }

  /** What the tools answered in the last request, oldest first: each one's JSON, `{ list }` or `{ error }`. */
  toolResults(): Record<string, unknown>[] {
    return resultsIn(this.requests.at(-1)?.messages ?? []);
  }

  routes = {
    "POST /v1/messages": (request: Request) =>
      request.headers.get("x-api-key") && request.headers.has("anthropic-version")
        ? this.#answer("local", request)
        : refuse(401, "invalid x-api-key"),
    "POST /api/tarnel/assistant": (request: Request) =>
      request.headers.get("authorization")?.startsWith("Bearer ")
        ? this.#answer("cloud", request)
        : refuse(401, "not signed in"),
    "GET /practice/sample-questions": (request: Request) => {
      const plays = PLAYS[new URL(request.url).searchParams.get("of") ?? ""] ?? [];
      return Response.json(plays.map(({ question }) => question));
    },
    "POST /practice/next-replies": async (request: Request) => {
      this.script(...((await request.json()) as Reply[]));
      return Response.json(null);
    },
  };

  async #answer(lane: "local" | "cloud", request: Request): Promise<Response> {
    const body = (await request.json()) as ModelRequest;
    this.requests.push({ ...body, lane });
    const fault = faultOf(body.messages);
    if (fault) return refuse(400, fault);
    const reply = this.#script.shift() ?? { pauseMs: body.stream && 20, ...play(body.messages) };
    await reply.after;
    return reply.status ? refuse(reply.status, "refused, as the script says") : respond(reply, body.stream === true);
  }
}

function play(messages: ModelMessage[]): Reply {
  const [asked, ...since] = messages.slice(messages.findLastIndex(({ content }) => typeof content === "string"));
  const sample = Object.values(PLAYS)
    .flat()
    .find(({ question }) => question === asked?.content);
  const round = sample?.rounds[since.filter(({ role }) => role === "assistant").length];
  return (
    round?.(resultsIn(since).at(-1)) ?? { says: "I am only the practice's model. Try one of the sample questions." }
  );
}

function resultsIn(messages: ModelMessage[]): Record<string, unknown>[] {
  return messages.flatMap(blocksOf).flatMap((block) => {
    if (block.type !== "tool_result") return [];
    const text = block.content.replace(/\n\(reference: .*\)$/, "");
    if (text.startsWith("[")) return [{ list: JSON.parse(text) }];
    return [parseJsonObject(text) ?? { error: text.replace(/^ERROR: /, "") }];
  });
}

function refuse(status: number, message: string): Response {
  return Response.json({ type: "error", error: { message } }, { status });
}
