import { Notification } from "electron";
import { messageOf } from "../../base/log.ts";
import { showMainWindowForStart } from "../ports.ts";
import { roomLog } from "../roomLog.ts";

const START_FAILED_TITLE = "Corvane couldn't start the appointment";
const START_FAILED_BODY = "Open Corvane to start it.";
const SHOWN_NOTES_MAX = 5;

/** A notification that nobody holds on to is collected, and its click then goes nowhere. Oldest first. */
let shown: Notification[] = [];

/** Somebody believes that their visit is being recorded, and it isn't. */
export function notifyFailedStart(): void {
  try {
    if (Notification.isSupported()) show();
    else roomLog("start failed; notifications are not supported here");
  } catch (error) {
    roomLog(`the notification failed: ${messageOf(error)}`);
  }
}

function show(): void {
  const note = new Notification({ title: START_FAILED_TITLE, body: START_FAILED_BODY });
  const forget = () => {
    shown = shown.filter((each) => each !== note);
  };
  note.on("close", forget).on("failed", forget).on("click", forget).on("click", leadToWebApp);
  shown = [...shown, note].slice(-SHOWN_NOTES_MAX);
  note.show();
}

function leadToWebApp(): void {
  try {
    showMainWindowForStart();
  } catch (error) {
    roomLog(`could not show the main window: ${messageOf(error)}`);
  }
}
