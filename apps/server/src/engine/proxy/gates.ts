// What a request may ask of the engine through this server, and which folders it may name. The
// engine trusts anyone with its credentials, so each rule parses a path the way the engine routes
// it. Where the two could differ, the rules match more, never less.
import { isAbsolute } from "node:path";
import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { DIRECTORY_HEADER, percentEncoded } from "../../core/engine-client/addresses.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";
import type { Actor } from "../../core/http/actor.ts";
import { ApiError } from "../../core/http/errors.ts";

/** A path without its mount and trailing slashes. */
export function normalizeOpencodeProxyPath(path: string): string {
  const trimmed = path.trim();
  const rest = trimmed.startsWith("/opencode") ? trimmed.slice("/opencode".length) : trimmed;
  return withoutTrailingSlashes(rest) || "/";
}

/** The id of the chat that the request deletes; undefined for any other request. */
export function deletedChatOf(method: string, path: string): string | undefined {
  if (method !== "DELETE") return undefined;
  const id = /^\/session\/([^/]+)$/.exec(normalizeOpencodeProxyPath(path))?.[1];
  return id && decoded(id);
}

/** What is posted to a chat to begin its work. */
export const TURN_ACTIONS: readonly string[] = ["prompt_async", "message", "command", "shell"];

/** The id of the chat to which the request posts one of the actions. The path has no mount. */
export function chatPostOf(method: string, path: string, actions: readonly string[]) {
  if (method !== "POST") return undefined;
  const [, id, action = ""] = /^\/session\/([^/]+)\/([^/]+)$/.exec(path) ?? [];
  return id && actions.includes(action) ? decoded(id) : undefined;
}

/** The segments of a path as the engine routes them: an encoded slash is a separator too. */
export const proxySegments = (path: string): string[] =>
  segmentsInTheirCase(normalizeOpencodeProxyPath(path)).map((segment) => segment.toLowerCase());

/** The same for a path without its mount, with the ids in it as they were written. */
export function segmentsInTheirCase(path: string): string[] {
  const segments: string[] = [];
  for (const written of decoded(path).split("/")) {
    const segment = beforeSemicolon(written);
    if (segment) segments.push(segment);
  }
  return segments;
}

/** The path that prompt routes are matched against. Here an encoded ";" also ends the path. */
export const promptRoutePath = (path: string): string =>
  `/${proxySegments(path.split(/;|%3b/i, 1)[0] ?? "").join("/")}`;

/** The engine drops everything from the first ";" on, but not from an encoded one. */
const routedSegments = (path: string) => proxySegments(beforeSemicolon(path));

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

/** The id of the permission request that a request replies to; "" when it names none. */
export function repliedRequestOf(method: string, proxyPath: string): string | undefined {
  const path = beforeSemicolon(normalizeOpencodeProxyPath(proxyPath));
  const names = segmentsInTheirCase(path);
  const at = names.findIndex(isPermissionName);
  return isWrite(method) && at >= 0 ? (names[at + 1] ?? "") : undefined;
}

const isPermissionName = (segment: string) => /^permissions?$/i.test(segment);

const isWrite = (method: string) => !/^(get|head)$/i.test(method);

/** Throws unless this caller may make this request to the engine. */
export function assertOpencodeProxyAllowed(
  actor: Actor | undefined,
  method: string,
  proxyPath: string,
  fromWindow: boolean,
  mayAnswer = fromWindow,
): void {
  const write = isWrite(method);
  if (write && (actor?.scope ?? "viewer") === "viewer") {
    throw new ApiError(403, "forbidden", "Viewer tokens are read-only");
  }
  const segments = routedSegments(proxyPath);
  const isPermissionRoute = segments.some(isPermissionName);
  if (!mayAnswer && write && isPermissionRoute) {
    const message = "Only the desktop's own window can answer a permission request.";
    throw new ApiError(403, "forbidden", message);
  }
  // The agent takes the answer for the member's own words.
  if (!mayAnswer && write && segments.some((name) => name === "question" || name === "questions")) {
    const message = "Only the desktop's own window can answer the agent's question.";
    throw new ApiError(403, "forbidden", message);
  }
  if (!fromWindow && isWindowOnly(segments, write)) {
    const message =
      "Only the desktop's own window can read or change the engine's settings and keys.";
    throw new ApiError(403, "forbidden", message);
  }
  // These writes take a chat's folder from their body, where it can't be confined to this server's
  // folders.
  const [first, ...others] = proxySegments(proxyPath);
  if (write && !isPermissionRoute && first === "api") {
    const message = "The engine's v2 API takes only a permission reply from this server";
    throw new ApiError(403, "api_write_not_allowed", message);
  }
  if (write && first === "experimental" && others.includes("move")) {
    const message = "A chat moves only by this server's own route, from one project to another";
    throw new ApiError(403, "directory_not_allowed", message);
  }
}

const isWindowOnly = ([first, second]: string[], write: boolean) =>
  first === "auth" ||
  (first === "provider" && write) ||
  (first === "global" && second === "config");

/** Whether a request makes or changes a chat with permission rules of its own. */
export function setsSessionPermission(
  method: string,
  proxyPath: string,
  body: Uint8Array,
): boolean {
  const segments = routedSegments(proxyPath);
  if (!isWrite(method) || segments[0] !== "session" || segments.length > 2) return false;
  const text = new TextDecoder().decode(body);
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) && Object.hasOwn(value, "permission");
  } catch {
    return text.includes("permission");
  }
}

type Held = { folders: string[]; isElsewhere: boolean };

/**
 * The folders that a request to a workspace's engine may name: those of all workspaces on the same
 * computer, both as recorded and as their engine knows them. A folder on another computer doesn't
 * allow the same path here.
 */
export function heldOpencodeDirectories(
  workspaces: readonly WorkspaceInfo[],
  asked: WorkspaceInfo,
): Held {
  const isElsewhere = asked.workspaceType === "remote";
  const folders: string[] = [];
  for (const workspace of workspaces) {
    const isRemote = workspace.workspaceType === "remote";
    if (isRemote !== isElsewhere || (isRemote && workspace.baseUrl !== asked.baseUrl)) continue;
    const known = resolveOpencodeDirectory(workspace);
    if (known?.trim()) folders.push(known);
    if (!isRemote && workspace.path.trim()) folders.push(workspace.path);
  }
  return { folders, isElsewhere };
}

/**
 * The query to forward, and the allowed folder for the directory header if it was spelled
 * differently.
 */
type Confined = {
  search: string;
  header: string | undefined;
  /** Those that the request names, as the server holds them. */
  folders: string[];
};

/** Confines a request to this server's folders, and rejects the engine's own workspaces. */
export async function confineOpencodeRequest(
  held: Held,
  address: URL,
  headers: Headers,
): Promise<Confined> {
  const pairs = address.search ? [...address.searchParams] : [];
  if (
    headers.get("x-opencode-workspace") ||
    pairs.some(([key, value]) => value && (key === "workspace" || key === "location[workspace]"))
  ) {
    const message = "The engine's own workspaces are not reachable through this server";
    throw new ApiError(403, "workspace_not_allowed", message);
  }

  const found = new Map<string, Promise<string>>();
  const hold = (name: string) => {
    const folder = found.get(name) ?? heldFolder(held, name);
    found.set(name, folder);
    return folder;
  };

  const named = decodedOnce(headers.get(DIRECTORY_HEADER) ?? "");
  const folder = named && (await hold(named));

  let rewritten = false;
  for (const pair of pairs) {
    const [key, value] = pair;
    if (!value || (key !== "directory" && key !== "location[directory]")) continue;
    const name = key === "directory" ? decodedOnce(value) : value;
    const folder = await hold(name);
    if (folder === name) continue;
    pair[1] = key === "directory" ? percentEncoded(folder) : folder;
    rewritten = true;
  }
  return {
    search: rewritten ? `?${new URLSearchParams(pairs)}` : address.search,
    header: folder === named ? undefined : folder,
    folders: await Promise.all(found.values()),
  };
}

function decodedOnce(folder: string): string {
  try {
    return decodeURIComponent(folder);
  } catch {
    return folder;
  }
}

/**
 * The allowed folder that a name refers to. Other spellings are resolved on disk only for local
 * folders.
 */
async function heldFolder({ folders, isElsewhere }: Held, name: string): Promise<string> {
  if (isElsewhere) {
    if (folders.includes(name)) return name;
  } else if (isAbsolute(name)) {
    if (folders.includes(name)) return name;
    const real = await normalizeWorkspacePath(name);
    if (folders.includes(real)) return real;
    // One at a time, so that a hanging network drive delays only the requests that reach it.
    for (const own of folders) if ((await normalizeWorkspacePath(own)) === real) return own;
  }
  const message = "The engine works only in a folder this server holds";
  throw new ApiError(403, "directory_not_allowed", message);
}
