// The system's notifications for a run that ended and for a chat that waits for the member. A click
// hands the window a link to the chat.
import { existsSync, writeFileSync } from "node:fs";
import { textFieldsOf } from "@ombrelay/foundation/values/texts";
import type { ScheduledRunNotice } from "@ombrelay/types/scheduled-tasks";
import { textsFor } from "./texts.ts";

type Words = { title: string; body: string };
type Shown = {
  show(): void;
  close(): void;
  on(event: "click", listener: () => void): unknown;
  on(event: "close", listener: (details?: { reason?: string }) => void): unknown;
};

/** All windows hear at once that a chat waits, and each asks for the notification. */
const SAME_NOTICE_MS = 2_000;

/** An hourly task leaves thousands in a year on a system that keeps them until they are read. */
const MOST_UNREAD = 100;

type Needs = {
  Notification: { new (words: Words): Shown; isSupported(): boolean };
  /** The app's link scheme. */
  scheme: string;
  /** Exists once the note about notifications was shown on this install. */
  savedNoticeFile: string;
  isWindowFocused(): boolean;
  /** Whether the member has this chat before them. */
  isChatInFront(sessionId: string): boolean;
  openFromNotification(link: string, sessionId?: string): Promise<void>;
};

export function createScheduledTaskNotifications(needs: Needs) {
  const { Notification, scheme, savedNoticeFile, isWindowFocused, openFromNotification } = needs;
  /**
   * With the chat that each is about. A notification that nothing refers to is discarded, and its click
   * with it.
   */
  const held = new Map<Shown, string | undefined>();
  const justNotified = new Set<string>();

  function show(words: Words, link?: string, sessionId?: string) {
    const notification = new Notification(words);
    held.set(notification, sessionId);
    const [oldest] = held.keys();
    if (oldest && held.size > MOST_UNREAD) {
      held.delete(oldest);
      oldest.close();
    }
    notification.on("close", (details) => {
      // On Windows it is then still in the notification centre, where the member may click it later.
      if (details?.reason !== "timedOut") held.delete(notification);
    });
    notification.on("click", () => {
      held.delete(notification);
      if (!link) return;
      openFromNotification(link, sessionId).catch((error) => {
        console.warn("[scheduled-tasks] could not open a notification's link:", error);
      });
    });
    notification.show();
  }

  return {
    /** They name the member's chats, and the next member could neither open nor understand them. */
    closeAll(): void {
      for (const notification of held.keys()) notification.close();
      held.clear();
    },

    /** Call it when a window shows another chat or comes to the front: the member needs no word of it. */
    closeSeen(): void {
      for (const [notification, chat] of held) {
        if (!chat || !needs.isChatInFront(chat)) continue;
        held.delete(notification);
        notification.close();
      }
    },

    notify(notice: ScheduledRunNotice): void {
      const { status, taskName, sessionId } = notice;
      // With the app in front, the page's own marks say that a run is done.
      if (!Notification.isSupported() || (status === "completed" && isWindowFocused())) return;
      const texts = textsFor(notice.locale);
      // A run that couldn't begin has no chat, and its notification leads to the task.
      const hasNoChat = status === "failed" && !sessionId;
      // Nothing can be allowed in the chat of a run that ended over publishing.
      const about = notice.needsPerson ? "completed" : status;
      const body = hasNoChat ? texts.failed_without_chat_body : texts[`${about}_body`];
      const words = { title: `${taskName} ${texts[status]}`, body };
      show(words, scheduledRunDeepLink(scheme, notice), sessionId ?? undefined);
    },

    /** The first notification makes the system ask for permission, now that the member is there. */
    saved({ locale }: { locale?: string }): void {
      if (!Notification.isSupported() || existsSync(savedNoticeFile)) return;
      writeFileSync(savedNoticeFile, "1");
      const texts = textsFor(locale);
      show({ title: texts.saved_title, body: texts.saved_body });
    },

    waitingChat(sent: unknown): void {
      const notice = textFieldsOf(sent, "title", "body", "workspaceId", "sessionId");
      if (!notice || Object.values(notice).includes("") || !Notification.isSupported()) return;
      const { title, body, workspaceId: workspace, sessionId: session } = notice;
      if (justNotified.has(session) || needs.isChatInFront(session)) return;
      justNotified.add(session);
      setTimeout(() => justNotified.delete(session), SAME_NOTICE_MS).unref();
      const link = `${scheme}://waiting-chat?${new URLSearchParams({ workspace, session })}`;
      show({ title, body }, link, session);
    },
  };
}

function scheduledRunDeepLink(scheme: string, notice: ScheduledRunNotice): string {
  const { taskId: task, workspaceId: workspace, sessionId: session } = notice;
  const query = new URLSearchParams(workspace && session ? { task, workspace, session } : { task });
  return `${scheme}://scheduled-run?${query}`;
}
