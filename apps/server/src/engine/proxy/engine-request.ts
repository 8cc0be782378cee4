// What a request asks of the engine. It is read here once, the way the engine routes it, and the gates,
// the proxy, telemetry and usage all go by the result. Where the engine could read a path differently,
// this finds more for the gates to refuse, never less.

export type EngineRequest = {
  /** In capitals. */
  method: string;
  isWrite: boolean;
  /** Whether the desktop's own window sent it. */
  member: boolean;
  /** As the engine gets it, still encoded. */
  sentPath: string;
  /** Decoded and without empty segments, for which an encoded slash is a separator too. */
  path: string;
  /** Those of `path` in lower case, since the engine's routes match any. */
  segments: readonly string[];
  /** The id in "/session/ID" and everything below it, as it was written. */
  chat: string | undefined;
  /** What follows the chat's id, such as "message"; empty for the chat itself. */
  action: string;
  /** The permission request that is replied to; "" when the reply names none. */
  permission: string | undefined;
};

/** `mountedPath` begins with the engine's mount, "/opencode". */
export function readEngineRequest(
  method: string,
  mountedPath: string,
  member = false,
): EngineRequest {
  // The engine drops everything from the first ";" on. It isn't sent either, so that nothing reaches the
  // engine that wasn't read here.
  const sentPath = beforeSemicolon(mountedPath.slice("/opencode".length)) || "/";
  const names = decoded(sentPath).split("/").map(beforeSemicolon).filter(Boolean);
  const segments = names.map((name) => name.toLowerCase());
  const isWrite = !/^(get|head)$/i.test(method);
  const replied = isWrite ? segments.findIndex((name) => /^permissions?$/.test(name)) : -1;
  return {
    method: method.toUpperCase(),
    isWrite,
    member,
    sentPath,
    path: `/${names.join("/")}`,
    segments,
    chat: segments[0] === "session" ? names[1] : undefined,
    action: segments.slice(2).join("/"),
    permission: replied < 0 ? undefined : (names[replied + 1] ?? ""),
  };
}

/** What is posted to a chat to begin its work. */
export const TURN_ACTIONS: readonly string[] = ["prompt_async", "message", "command", "shell"];

/** The chat to which the request posts one of the actions. */
export const chatPostOf = (
  { method, chat, action }: EngineRequest,
  actions: readonly string[],
): string | undefined => (method === "POST" && actions.includes(action) ? chat : undefined);

/** The chat that the request deletes. */
export const deletedChatOf = ({ method, chat, action }: EngineRequest): string | undefined =>
  method === "DELETE" && !action ? chat : undefined;

const beforeSemicolon = (text: string) => {
  const at = text.indexOf(";");
  return at < 0 ? text : text.slice(0, at);
};

/** An invalid escape is left as it is, while the valid ones around it are still decoded. */
function decoded(path: string): string {
  if (!path.includes("%")) return path;
  try {
    return decodeURIComponent(path);
  } catch {
    return path.replace(/%[0-7][0-9a-f]/gi, decodeURIComponent);
  }
}
