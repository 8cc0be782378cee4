/** A chat that waits for the member. The title and the body are in the member's language. */
export type WaitingChatNotice = {
  title: string;
  body: string;
  workspaceId: string;
  sessionId: string;
};

export type NotificationCommands = {
  __notifyChatWaiting(notice: WaitingChatNotice): void;
};
