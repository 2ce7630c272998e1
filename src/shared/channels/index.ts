/*
 * Joins the channel groups into one table and derives from it the types for what may be sent,
 * answered and announced on each channel name. Adding a channel to a group extends these types
 * without an edit here, but a new group must be spread into IPC. Keys must differ between groups,
 * because a later spread silently replaces an earlier one.
 */
import type { z } from "zod";
import type { EventChannel, NoticeChannel, RequestChannel } from "./channel.ts";
import { adapterChannels } from "./clinic/adapters.ts";
import { askAnythingChannels } from "./clinic/askAnything.ts";
import { automationChannels, scribeChannels, sideCardChannels } from "./clinic/automation.ts";
import { directDbChannels } from "./clinic/directDb.ts";
import { learningChannels } from "./clinic/learning.ts";
import { preferenceChannels } from "./clinic/preferences.ts";
import { roomChannels } from "./clinic/roomListener.ts";
import { runChannels } from "./clinic/runs.ts";
import { programChannels } from "./program.ts";
import { doctorChannels } from "./upkeep/doctor.ts";
import { fleetChannels } from "./upkeep/fleet.ts";
import { updateChannels } from "./upkeep/updates.ts";
import { watchtowerChannels } from "./upkeep/watchtower.ts";

/** Every road between the pages and the program. */
export const IPC = {
  ...programChannels,
  ...adapterChannels,
  ...runChannels,
  ...directDbChannels,
  ...automationChannels,
  ...scribeChannels,
  ...sideCardChannels,
  ...watchtowerChannels,
  ...doctorChannels,
  ...askAnythingChannels,
  ...preferenceChannels,
  ...fleetChannels,
  ...learningChannels,
  ...roomChannels,
  ...updateChannels,
};

/**
 * Takes the union of all the table's channels and keeps those whose kind is K.
 */
type Named<K extends string> = Extract<(typeof IPC)[keyof typeof IPC], { kind: K }>;
/**
 * Runs over each member of the union C in turn; those with another name become never and drop out.
 */
type OfName<C, N> = C extends { name: N } ? C : never;

/**
 * These are the channel names, such as "tarnel:settings:get", not table keys such as GET_SETTINGS.
 */
export type RequestName = Named<"request">["name"];
export type NoticeName = Named<"notice">["name"];
export type EventName = Named<"event">["name"];

/** What a page sends on a channel, before it is checked. */
export type SentOn<N extends RequestName | NoticeName> =
  OfName<Named<"request" | "notice">, N> extends RequestChannel<N, infer S> | NoticeChannel<N, infer S>
    ? z.input<S>
    : never;
/**
 * Because answer is an optional property, undefined is taken out again. Null stays, so a receipt
 * lookup still has to handle RunReceipt | null.
 */
export type AnswerOn<N extends RequestName> =
  OfName<Named<"request">, N> extends { answer?: infer A } ? Exclude<A, undefined> : never;
export type PayloadOn<N extends EventName> = OfName<Named<"event">, N> extends EventChannel<N, infer P> ? P : never;
