import type { ToolContext } from "../engine-hooks.ts";

/** A tool call in the chat "one", whose every question the member allows unless `fields` differ. */
export const toolContext = (directory: string, fields: Partial<ToolContext> = {}): ToolContext => ({
  sessionID: "one",
  messageID: "reply",
  callID: "call",
  directory,
  worktree: "/",
  agent: "ombrelay",
  abort: new AbortController().signal,
  ask: async () => {},
  metadata() {},
  ...fields,
});
