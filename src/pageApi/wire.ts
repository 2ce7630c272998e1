import { ipcRenderer } from "electron";
import type { AnswerOn, EventName, NoticeName, PayloadOn, RequestName, SentOn } from "../shared/channels/index.ts";

// Only types come from the channel table: its schemas check in the main process and stay out of the pages.

type Payload<N extends RequestName | NoticeName> =
  undefined extends SentOn<N> ? [payload?: SentOn<N>] : [payload: SentOn<N>];

/** What Electron puts before the message of a request that failed: the channel, and the name of the error. */
const SHELL_WORDS = /^Error invoking remote method '[^']*': (\w+(: |$))?/;

/** Asks the program and hands back its pending answer. A failure carries the bare message that the program threw. */
export function ask<N extends RequestName>(name: N, ...[payload]: Payload<N>): Promise<AnswerOn<N>> {
  return ipcRenderer.invoke(name, payload).catch((error: Error) => {
    throw new Error(error.message.replace(SHELL_WORDS, ""));
  });
}

/** Tells the program something that it doesn't answer. */
export function tell<N extends NoticeName>(name: N, ...[payload]: Payload<N>): void {
  ipcRenderer.send(name, payload);
}

/** Calls the listener with each payload of an event; answers how to stop. */
export function hear<N extends EventName>(name: N) {
  return (listener: (payload: PayloadOn<N>) => void): (() => void) => {
    const heard = (_: unknown, payload: PayloadOn<N>) => listener(payload);
    ipcRenderer.on(name, heard);
    return () => {
      ipcRenderer.removeListener(name, heard);
    };
  };
}
