/*
 * Declares the channels for settings, the agreement, the web app's token, navigation, and the
 * page's busy and recording states. The program asks for a token by an event with an id, and the
 * page answers in a separate request that carries an id and a token or null. Each request names
 * the pages that may use it; the agreement's two are open only to the agreement page. A settings
 * patch is checked only for being an object with string keys, so its values still need checking by
 * whoever applies it.
 */
import { z } from "zod";
import type { Settings } from "../settings.ts";
import { anyPage, event, everyPageOfOurs, only, request, webApp, webAppAndSettings } from "./channel.ts";

/** Which web app the main window shows: the clinic's, the one for trying things out, or a developer's own. */
export type AppTarget = "prod" | "staging" | "dev";

/**
 * The page's answer holds only accepted, not the version, so the receiving side has to know which
 * text it had shown.
 */
interface Agreement {
  version: string;
  text: string;
}

/**
 * The same shape comes from GET_NAV_STATE and EVENT_NAV_STATE, so a page can read it once and then
 * replace it whole on each event.
 */
export interface NavState {
  canGoBack: boolean;
  canGoForward: boolean;
  url: string;
}

/** Settings, the agreement, the token and the window around the web app. */
export const programChannels = {
  GET_SETTINGS: request("tarnel:settings:get", webAppAndSettings).gives<Settings>(),
  SAVE_SETTINGS: request("tarnel:settings:save", webAppAndSettings)
    .takes(z.object({ patch: z.record(z.string(), z.unknown()) }))
    .gives<Settings>(),
  OPEN_SETTINGS: request("tarnel:settings:open", webApp).gives<{ ok: true }>(),

  GET_AGREEMENT: request("tarnel:agreement:get", only("agreement")).gives<Agreement>(),
  ANSWER_AGREEMENT: request("tarnel:agreement:answer", only("agreement"))
    .takes(z.object({ accepted: z.boolean() }))
    .gives<{ ok: true }>(),

  EVENT_TOKEN_REQUESTED: event<{ id: string }>()("tarnel:token:requested"),
  ANSWER_TOKEN: request("tarnel:token:answer", webApp)
    .takes(z.object({ id: z.string().max(64), token: z.string().max(16_384).nullable() }))
    .gives<{ ok: boolean }>(),

  GET_VERSION: request("tarnel:app:version", everyPageOfOurs).gives<string>(),
  GET_APP_TARGET: request("tarnel:appTarget:get", everyPageOfOurs).gives<AppTarget>(),
  SET_APP_TARGET: request("tarnel:appTarget:set", webApp)
    .takes(z.object({ target: z.enum(["prod", "staging"]) }))
    .gives<{ ok: true } | { ok: false; error: string }>(),

  NAV_BACK: request("tarnel:nav:back", webApp).gives<{ ok: true }>(),
  NAV_FORWARD: request("tarnel:nav:forward", webApp).gives<{ ok: true }>(),
  NAV_RELOAD: request("tarnel:nav:reload", webApp).gives<{ ok: true }>(),
  GET_NAV_STATE: request("tarnel:nav:getState", webApp).gives<NavState>(),
  EVENT_NAV_STATE: event<NavState>()("tarnel:event:navState"),
  SET_TITLE: request("tarnel:titleBar:setTitle", webApp)
    .takes(z.object({ title: z.string().max(120) }))
    .gives<{ ok: true }>(),

  EVENT_DAILY_SYNC_DUE: event()("tarnel:event:dailySyncDue"),
  EVENT_IDLE_REFRESH_DUE: event<{ idleSeconds: number | null }>()("tarnel:event:idleRefreshDue"),
  EVENT_LEAVE_ANYWAY: event()("tarnel:event:leaveAnyway"),

  SET_RECORDING_ACTIVE: request("tarnel:recording:setActive", anyPage)
    .takes(z.strictObject({ active: z.boolean() }))
    .gives<{ ok: true }>(),
  SET_PAGE_BUSY: request("tarnel:page:setBusy", webApp)
    .takes(z.object({ busy: z.boolean(), reasons: z.unknown().optional() }))
    .gives<{ ok: true }>(),
};
