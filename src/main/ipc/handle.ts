import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain, type WebContents } from "electron";
import { z } from "zod";
import type { Callers, NoticeChannel, RequestChannel } from "../../shared/channels/channel.ts";
import { isWebAppUrl, originOf } from "../webApp/origin.ts";
import { roleOf } from "../webApp/windows.ts";

type Payload<C> = C extends { payload: infer S extends z.ZodType } ? z.output<S> : never;
type Answer<C> = C extends { answer?: infer A } ? Exclude<A, undefined> : never;

/** Answers a channel's requests: the caller is checked first, then the payload, then the work is done. */
export function handle<C extends RequestChannel>(
  channel: C,
  answer: (payload: Payload<C>, page: WebContents) => Answer<C> | Promise<Answer<C>>,
): void {
  ipcMain.handle(channel.name, (event, sent) => {
    if (channel.callers.refusal && !mayCall(channel.callers, event)) return channel.callers.refusal;
    assertTrustedSender(channel, event);
    return answer(read(channel, sent), event.sender);
  });
}

/** Takes what pages tell on a channel. What comes from elsewhere, or makes no sense, is dropped. */
export function listen<C extends NoticeChannel>(channel: C, take: (payload: Payload<C>, page: WebContents) => void) {
  ipcMain.on(channel.name, (event, sent) => {
    if (!mayCall(channel.callers, event)) return;
    const parsed = channel.payload.safeParse(sent);
    if (parsed.success) take(parsed.data as Payload<C>, event.sender);
  });
}

function assertTrustedSender(channel: RequestChannel, event: IpcMainInvokeEvent): void {
  if (mayCall(channel.callers, event)) return;
  const origin = originOf(event.senderFrame?.url) ?? "unknown";
  throw new Error(`Refused ${channel.name}: caller origin ${origin} is not the Corvane app`);
}

function mayCall({ anyPage, webApp, windows }: Callers, event: IpcMainInvokeEvent | IpcMainEvent): boolean {
  if (anyPage) return true;
  if (webApp && isWebAppUrl(event.senderFrame?.url ?? "")) return true;
  const role = roleOf(event.sender);
  return role !== null && windows?.includes(role) === true;
}

function read<C extends RequestChannel>(channel: C, sent: unknown): Payload<C> {
  const parsed = channel.payload.safeParse(sent);
  if (!parsed.success) throw new Error(`${channel.name}: ${z.prettifyError(parsed.error)}`);
  return parsed.data as Payload<C>;
}
