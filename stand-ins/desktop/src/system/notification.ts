/*
 * Puts an app's notification before the viewer and turns the answer into events: show() asks
 * through context.shown, waits, then raises "click" or "close". The abort controller is shared, so
 * close() and a repeated show() both abort the question that is pending.
 */
import type { Notification } from "electron";
import { raise } from "../api/events.ts";
import { apiClass, apiEmitter } from "../api/objects.ts";
import { type Context, requireReady } from "../context.ts";

export function createNotificationClass(context: Context) {
  function create({ title = "", body = "" }: Electron.NotificationConstructorOptions = {}) {
    requireReady(context, "Notification");
    let showing: AbortController | undefined;
    const notification = apiEmitter<Notification>("Notification", {
      title,
      body,
      async show() {
        showing?.abort();
        showing = new AbortController();
        // Raised in a later turn, so a listener that the app adds right after show() still hears
        // it.
        setImmediate(() => raise(notification, "show"));
        const shown = { title: notification.title, body: notification.body };
        const { click } = await context.shown.ask(
          { kind: "notification", ...shown },
          showing.signal,
        );
        raise(notification, click ? "click" : "close");
      },
      close: () => showing?.abort(),
    });
    return notification as Notification;
  }
  return apiClass<typeof Electron.Notification>("Notification", create, {
    isSupported: () => true,
  });
}
