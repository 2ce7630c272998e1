import { log } from "../base/log.ts";

export const roomLog = (line: string) => log("room-listener", line);

export const inSeconds = (ms: number) => Math.round(ms / 1000);
export const inMinutes = (ms: number) => Math.round(ms / 60_000);
