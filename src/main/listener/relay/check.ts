// The detector hears that people talk; only the web app can tell whether it is about teeth.
import { randomUUID } from "node:crypto";
import type { z } from "zod";
import type { reportRoomListenerCheck } from "../../../shared/channels/clinic/roomListener.ts";
import { IPC } from "../../../shared/channels/index.ts";
import { messageOf } from "../../base/log.ts";
import { roomLog } from "../roomLog.ts";
import { askablePage, tellPage } from "./askedPage.ts";

const CHECK_VERDICTS = ["visit", "not_visit", "unsure", "no_words", "unavailable", "busy"] as const;

export interface RoomCheckResult {
  verdict: (typeof CHECK_VERDICTS)[number];
  words: number;
  seconds: number;
  /** Why, with the verdict "unavailable" and no other. */
  unavailable?: "no_allowance" | "signed_out" | "mic";
}

export interface RoomCheckHandle {
  /** The page is told to stop, and no result comes. */
  cancel(): void;
}

type Report = z.infer<typeof reportRoomListenerCheck>;
/** Null is no verdict. */
type OnResult = (result: RoomCheckResult | null) => void;

const pending = new Map<string, { pageId: number | undefined; settle: OnResult }>();

/** The result comes once, and never before this has returned. */
export function requestRoomListenerCheck(asking: { deadlineMs: number; onResult: OnResult }): RoomCheckHandle {
  const { deadlineMs, onResult } = asking;
  const page = askablePage();
  const requestId = randomUUID();
  const asked = tellPage(page, IPC.EVENT_ROOM_LISTENER_CHECK_REQUESTED, { requestId, deadlineMs });

  const forget = () => {
    clearTimeout(timer);
    return pending.delete(requestId);
  };
  const cancel = () => {
    if (forget()) tellPage(page, IPC.EVENT_ROOM_LISTENER_CHECK_CANCELLED, { requestId });
  };
  const settle: OnResult = (result) => {
    forget();
    try {
      onResult(result);
    } catch (error) {
      roomLog(`the check's handler threw: ${messageOf(error)}`);
    }
  };
  const giveUp = () => {
    cancel();
    roomLog(`check: no verdict (${asked ? "the deadline passed" : "no page to ask"})`);
    settle(null);
  };
  const timer = setTimeout(giveUp, asked ? Math.max(0, deadlineMs - Date.now()) : 0).unref();
  pending.set(requestId, { pageId: page?.id, settle });
  return { cancel };
}

/** Whether the report settled a check. Only the page that was asked can. */
export function receiveRoomListenerCheckResult(report: Report, fromPageId: number): boolean {
  const check = pending.get(report.requestId);
  if (check?.pageId !== fromPageId) return false;
  const result = resultOf(report);
  if (!result) roomLog("check: a verdict this build does not know — counted as none");
  check.settle(result);
  return true;
}

/** A reload would lose these. */
export function pendingRoomListenerChecks(): number {
  return pending.size;
}

function resultOf({ verdict: said, unavailable: why, words = 0, seconds = 0 }: Report): RoomCheckResult | null {
  const verdict = CHECK_VERDICTS.find((known) => known === said);
  if (!verdict) return null;
  const result = { verdict, words: Math.round(words), seconds: Math.round(seconds) };
  if (verdict !== "unavailable") return result;
  return { ...result, unavailable: why === "no_allowance" || why === "signed_out" ? why : "mic" };
}
