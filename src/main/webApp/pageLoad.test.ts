/*
 * Checks when a page counts as ready for events even though its load may never finish. The first
 * test runs a real window against a local server, while the other two drive bare event emitters
 * through the page's load events. Timers are advanced by hand, so a wait of seconds costs no real
 * time.
 */
import { EventEmitter, once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "../../../test/patience.ts";
import { useOwnWindows } from "../../../test/support/ownWindows.ts";
import { IPC } from "../../shared/channels/index.ts";
import { broadcast } from "./broadcast.ts";
import { askInPage, isThere, watchLoad, whenThere } from "./pageLoad.ts";
import { openWindow } from "./programWindow.ts";

useOwnWindows();

test("a press on a call's card reaches the web app while one of its pictures never arrives", async () => {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    // Every other request is noted but left unanswered. The picture thus keeps the main frame
    // loading, and the fetches show which events the page heard.
    if (url !== "/") return;
    response.setHeader("content-type", "text/html").end(`<img src="/picture"><script>
      corvaneTarnel.onLiveCallTakeOverRequested(({ callId }) => fetch("/heard-" + callId));
    </script>`);
  }).listen(0, "127.0.0.1");
  // The unanswered requests hold their connections open, which would keep the server from closing.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, "listening");

  const window = openWindow("main", {});
  // Listening starts before the load, so the event can't be missed. The load's own promise isn't
  // awaited, as the picture holds it up.
  const ready = once(window.webContents, "dom-ready");
  window.loadURL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`).catch(() => {});
  await ready;
  broadcast(IPC.EVENT_LIVE_CALL_TAKEOVER, { callId: "early" });
  vi.advanceTimersByTime(5000);
  await until(() => asked.includes("/heard-early"));
  broadcast(IPC.EVENT_LIVE_CALL_TAKEOVER, { callId: "late" });
  await until(() => asked.includes("/heard-late"));
  expect(await askInPage(window.webContents, "document.images.length")).toBe(1);
  // The load is still unfinished, so neither event was delivered because of its end.
  expect(window.webContents.isLoadingMainFrame()).toBe(true);
});

test("a document that takes another's place is waited for anew", () => {
  const page = Object.assign(new EventEmitter(), { isCrashed: () => false, isLoadingMainFrame: () => true }) as never;
  // Each step emits its event, lets the seconds pass and only then asks, so the order of the calls
  // in the arrays matters.
  const happens = (event: string, seconds: number) => {
    (page as EventEmitter).emit(event);
    vi.advanceTimersByTime(seconds * 1000);
    return isThere(page);
  };
  watchLoad(page);
  expect([happens("dom-ready", 5), happens("did-navigate", 5)]).toEqual([true, false]);
  // Three seconds after dom-ready are too few. The navigation then discards that wait: its last
  // two seconds run out during the next three, yet the page still isn't there.
  expect([happens("dom-ready", 3), happens("did-navigate", 3), happens("dom-ready", 5)]).toEqual([false, false, true]);
});

test("events keep their order while a frame of a loaded page never arrives", () => {
  let isLoading = true;
  const page = Object.assign(new EventEmitter(), { isCrashed: () => false, isLoadingMainFrame: () => isLoading });
  const heard: string[] = [];
  const send = (event: string) => whenThere(page as never, () => heard.push(event));
  send("begun");
  send("half-way");
  isLoading = false;
  // The page no longer reports loading, but two events are still queued until did-stop-loading.
  // Sending this one at once would put it ahead of them.
  send("done");
  page.emit("did-stop-loading");
  expect(heard).toEqual(["begun", "half-way", "done"]);
});
