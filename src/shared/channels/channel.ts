import { z } from "zod";

/** The program's windows, by what they are for. */
export type WindowRole =
  | "main"
  | "settings"
  | "agreement"
  | "overlay"
  | "live-call"
  | "snippet"
  | "pointer"
  | "update-card"
  | "room-listener"
  | "narration";

/** Who may use a channel. */
export interface Callers {
  /** Pages of the web app's origin. */
  webApp?: boolean;
  /** Windows of the program itself, whatever their page's address. */
  windows?: readonly WindowRole[];
  /** Every page that has the page API. */
  anyPage?: boolean;
  /** What anybody else gets: this answer, or an error with this text. Without either, the error names the caller. */
  refusal?: { ok: false } | string;
}

const ownWindows = ["settings", "agreement", "overlay", "live-call", "snippet"] as const;

/** Patient data and what changes it: the web app alone. */
export const webApp: Callers = { webApp: true };
export const webAppAndSettings: Callers = { webApp: true, windows: ["settings"] };
export const everyPageOfOurs: Callers = { webApp: true, windows: ownWindows };
export const anyPage: Callers = { anyPage: true };
export const only = (...windows: WindowRole[]): Callers => ({ windows });
/** The same callers, but the others get `{ok: false}` and no error. */
export const politely = (callers: Callers): Callers => ({ ...callers, refusal: { ok: false } });

interface Channel<K extends string, N extends string, S extends z.ZodType> {
  readonly kind: K;
  readonly name: N;
  readonly callers: Callers;
  readonly payload: S;
}

/** A page asks and gets an answer. */
export interface RequestChannel<N extends string = string, S extends z.ZodType = z.ZodType, A = unknown>
  extends Channel<"request", N, S> {
  /** Only a type: what the page gets. */
  readonly answer?: A;
}

/** A page tells and gets nothing back. */
export type NoticeChannel<N extends string = string, S extends z.ZodType = z.ZodType> = Channel<"notice", N, S>;

/** The program tells its pages. */
export interface EventChannel<N extends string = string, P = unknown> {
  readonly kind: "event";
  readonly name: N;
  /** Only a type: what the pages get. */
  readonly payload?: P;
}

/** For payloads: a text of at most so many characters, and one that may not be empty either. */
export const upTo = (max: number) => z.string().max(max);
export const id = (max: number) => z.string().min(1).max(max);

const nothing = z.unknown().transform(() => undefined);

/** A line of the table: `request(name, callers).takes({…}).gives<…>()`. */
export function request<const N extends string>(name: N, callers: Callers) {
  return requestOf<N, typeof nothing, void>(name, callers, nothing);
}

function requestOf<N extends string, S extends z.ZodType, A>(name: N, callers: Callers, payload: S) {
  const channel: RequestChannel<N, S, A> = { kind: "request", name, callers, payload };
  return {
    ...channel,
    takes: <T extends z.ZodType>(schema: T) => requestOf<N, T, A>(name, callers, schema),
    gives: <B>() => requestOf<N, S, B>(name, callers, payload),
  };
}

export function notice<const N extends string, S extends z.ZodType>(
  name: N,
  callers: Callers,
  payload: S,
): NoticeChannel<N, S> {
  return { kind: "notice", name, callers, payload };
}

/** `event<Payload>()(name)`. */
export function event<P = void>() {
  return <const N extends string>(name: N): EventChannel<N, P> => ({ kind: "event", name });
}
