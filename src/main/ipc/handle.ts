import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain, type WebContents } from "electron";
import { z } from "zod";
import type { Callers, NoticeChannel, RequestChannel } from "../../shared/channels/channel.ts";
import { IPC } from "../../shared/channels/index.ts";
import { isWebAppUrl, originOf } from "../webApp/origin.ts";
import { roleOf } from "../webApp/windows.ts";

type Table = typeof IPC;
type KeyOf<K extends string> = { [N in keyof Table]: Table[N] extends { kind: K } ? N : never }[keyof Table];
type Payload<N extends keyof Table> = Table[N] extends { payload: infer S extends z.ZodType } ? z.output<S> : never;
type Answer<N extends keyof Table> = Table[N] extends { answer?: infer A } ? Exclude<A, undefined> : never;

/**
 * Answers the requests of these channels, named by their keys in the table: the caller is checked first, then the
 * payload, then the work is done.
 */
export function handle(
  answers: {
    [N in KeyOf<"request">]?: (payload: Payload<N>, page: WebContents) => Answer<N> | Promise<Answer<N>>;
  },
): void {
  for (const [key, answer] of Object.entries(answers)) {
    const channel: RequestChannel = IPC[key as KeyOf<"request">];
    ipcMain.handle(channel.name, (event, sent) => {
      const { refusal } = channel.callers;
      if (typeof refusal === "object" && !mayCall(channel.callers, event)) return refusal;
      assertTrustedSender(channel, event);
      return (answer as (payload: unknown, page: WebContents) => unknown)(read(channel, sent), event.sender);
    });
  }
}

/** Takes what pages tell on a channel. What comes from elsewhere, or makes no sense, is dropped. */
export function listen<S extends z.ZodType>(
  channel: NoticeChannel<string, S>,
  take: (payload: z.output<S>, page: WebContents) => void,
): void {
  ipcMain.on(channel.name, (event, sent) => {
    if (!mayCall(channel.callers, event)) return;
    const parsed = channel.payload.safeParse(sent);
    if (parsed.success) take(parsed.data, event.sender);
  });
}

/** The answer to a page that asks for no more than to be heard. */
export function did(_done: unknown): { ok: true } {
  return { ok: true };
}

function assertTrustedSender({ name, callers }: RequestChannel, event: IpcMainInvokeEvent): void {
  if (mayCall(callers, event)) return;
  if (typeof callers.refusal === "string") throw new Error(callers.refusal);
  const origin = originOf(event.senderFrame?.url) ?? "unknown";
  const caller = callers.webApp ? `origin ${origin} is not the Corvane app` : `is not the ${callers.windows} window`;
  throw new Error(`Refused ${name}: caller ${caller}`);
}

function mayCall({ anyPage, webApp, windows }: Callers, event: IpcMainInvokeEvent | IpcMainEvent): boolean {
  if (anyPage) return true;
  if (webApp && isWebAppUrl(event.senderFrame?.url ?? "")) return true;
  const role = roleOf(event.sender);
  return role !== null && windows?.includes(role) === true;
}

function read(channel: RequestChannel, sent: unknown): unknown {
  const parsed = channel.payload.safeParse(sent);
  if (parsed.success) return parsed.data;
  throw new Error(`${channel.name}: ${z.prettifyError(parsed.error)}`);
}
