/** Writes that leave every chat as it is. Any other may begin, change, move or delete one. */
const OTHER_WRITES = /^\/+(mcp|pty|instance|permission|question)\b/i;

/** `path` is the engine's. */
export const mayChangeChats = (method: string, path: string): boolean =>
  method !== "GET" && method !== "HEAD" && !OTHER_WRITES.test(path);
