// The hooks that the server's scheduled tasks are given, and the notifications.

import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import type { ScheduledTaskHooks } from "@ombrelay/types/scheduled-tasks";
import { Notification } from "electron";
import type { ServerInfo } from "../cloud/bound-org.ts";
import { createScheduledTaskNotifications } from "../notifications/notifications.ts";
import { createMcpRenewals, createScheduledTaskIdentity } from "../scheduled-tasks/hooks.ts";
import { showsChat } from "../windows/routes.ts";
import type { WiredAccount } from "./account.ts";
import type { Launch } from "./launch.ts";
import type { Windows } from "./windows.ts";

/**
 * Everything here must be wired before the scheduled tasks are, except the server itself:
 * `serverInfo` is a function, so it can be asked for at the time of a call.
 */
type Needs = {
  windows: Windows;
  account: WiredAccount;
  memberKey: string;
  serverInfo(): Promise<ServerInfo>;
};

/**
 * Joins the account, the windows and the notifications for the scheduled tasks. `notify` and
 * `saved` go to the server among the hooks, `waitingChat` is reached through a command, and
 * `closeAll` serves both a departing member and the caller.
 */
export function wireScheduledTasks(
  launch: Launch,
  { windows, account, memberKey, serverInfo }: Needs,
) {
  // These functions are taken off their objects and later called without them, so they must not
  // depend on `this`.
  const { getState, getAccessToken } = account.session;
  const readBoundOrg = account.boundOrg.read;
  // Looked up again at each call, because focus moves between windows; a window kept from an
  // earlier call could be closed by now.
  const focusedWindow = () =>
    windows.registry.liveAppWindows().find((window) => window.isFocused());
  const { notify, saved, waitingChat, closeAll, closeSeen } = createScheduledTaskNotifications({
    Notification,
    scheme: APP_IDENTITY.scheme,
    savedNoticeFile: launch.roots.desktop.scheduledTaskNoticeFile,
    isWindowFocused: () => focusedWindow() !== undefined,
    isChatInFront: (sessionId) => showsChat(focusedWindow()?.webContents.getURL() ?? "", sessionId),
    openFromNotification: windows.openFromNotification,
  });
  // A chat can come to the front in two ways: its window gains focus, or a focused window moves to
  // it without loading a new page. Both must be listened to, or a notice could outlast the moment
  // its chat is seen.
  windows.onAppWindow((window) => {
    window.on("focus", closeSeen);
    window.webContents.on("did-navigate-in-page", closeSeen);
  });
  // After a sign-in that ended by itself, the same member will want to know of them.
  account.onMemberLeft(({ hasLapsed }) => hasLapsed || closeAll());
  const hooks: ScheduledTaskHooks = {
    identity: createScheduledTaskIdentity({ getState, readBoundOrg }),
    ...createMcpRenewals({
      serverInfo,
      getAccessToken,
      readBoundOrg,
      mintMcpToken: account.vantor.mintMcpToken,
      app: { version: launch.version, buildSha: appVariable("OMBRELAY_GIT_SHA", launch.env) },
      memberKey,
    }),
    notify,
    saved,
  };
  // The event is dropped and the notice goes on as `unknown`, so nothing about its shape is
  // settled here.
  const __notifyChatWaiting = (_event: unknown, notice: unknown) => waitingChat(notice);
  return { hooks, commands: { __notifyChatWaiting }, closeNotifications: closeAll };
}
