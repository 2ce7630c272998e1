import { EventEmitter } from "node:events";
import type { Like } from "../like.ts";
import { preventable } from "../preventable.ts";

/** Those on the screen, oldest first. */
export const notifications = new Set<Notification>();

/** A note in the corner of the screen. It stays until the person clicks it, or the program closes it. */
export class Notification extends EventEmitter implements Like<Electron.Notification, Notification> {
  static isSupported(): boolean {
    return true;
  }

  title: string;
  body: string;

  constructor({ title = "", body = "" }: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = title;
    this.body = body;
  }

  show(): void {
    notifications.add(this);
  }

  close(): void {
    if (notifications.delete(this)) this.emit("close", preventable({}));
  }
}

export function clickNotification(title: string): void {
  const clicked = [...notifications].find((shown) => shown.title === title);
  if (!clicked) throw new Error(`No notification says "${title}".`);
  notifications.delete(clicked);
  clicked.emit("click", preventable({}));
}
