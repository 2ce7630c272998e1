// Asks the web app to start the appointment, and tells the person when it didn't.

import { randomUUID } from "node:crypto";
import type { z } from "zod";
import type { RoomStartRequest, reportRoomListenerStart } from "../../../shared/channels/clinic/roomListener.ts";
import { IPC } from "../../../shared/channels/index.ts";
import { within } from "../../base/time/timing.ts";
import { roomLog } from "../roomLog.ts";
import { askablePage, tellPage } from "./askedPage.ts";
import { notifyFailedStart } from "./failedStartNote.ts";

const START_REPORT_TIMEOUT_MS = 30_000;
const PAGE_REASONS = ["already_live", "not_signed_in", "failed"] as const;

export type RoomStartOutcome =
  { ok: true } | { ok: false; reason: "no_page" | "timeout" | (typeof PAGE_REASONS)[number] };

const pending = new Map<string, { pageId: number; settle(outcome: RoomStartOutcome): void }>();

/** Never rejects. */
export async function requestAppointmentStart(reason: RoomStartRequest["reason"]): Promise<RoomStartOutcome> {
  const outcome = await relay(reason);
  roomLog(`start requested (${reason}): ${outcome.ok ? "ok" : outcome.reason}`);
  if (!outcome.ok && outcome.reason !== "already_live") notifyFailedStart();
  return outcome;
}

/** Whether the report settled a start. Only the page that was asked can. */
export function receiveRoomListenerStartResult(report: z.infer<typeof reportRoomListenerStart>, fromPageId: number) {
  const start = pending.get(report.requestId);
  if (start?.pageId !== fromPageId) return false;
  const reason = PAGE_REASONS.find((known) => known === report.reason) ?? "failed";
  pending.delete(report.requestId);
  start.settle(report.ok ? { ok: true } : { ok: false, reason });
  return true;
}

/** A reload would lose these. */
export function pendingAppointmentStarts(): number {
  return pending.size;
}

async function relay(reason: RoomStartRequest["reason"]): Promise<RoomStartOutcome> {
  const page = askablePage();
  const requestId = randomUUID();
  if (!page || !tellPage(page, IPC.EVENT_ROOM_LISTENER_START_REQUESTED, { requestId, reason }))
    return { ok: false, reason: "no_page" };
  const reported = new Promise<RoomStartOutcome>((settle) => pending.set(requestId, { pageId: page.id, settle }));
  const outcome = await within(reported, START_REPORT_TIMEOUT_MS, { ok: false, reason: "timeout" });
  pending.delete(requestId);
  return outcome;
}
