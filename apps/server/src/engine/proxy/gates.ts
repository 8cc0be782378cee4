// What a request may ask of the engine through this server, and which folders it may name. The
// engine trusts anyone with its credentials.
import { isAbsolute } from "node:path";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { DIRECTORY_HEADER, percentEncoded } from "../../core/engine-client/addresses.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";
import type { Actor } from "../../core/http/actor.ts";
import { hasServerToken } from "../../core/http/authentication.ts";
import { ApiError } from "../../core/http/errors.ts";
import type { EngineRequest } from "./engine-request.ts";

/** Throws unless this caller may make this request to the engine. */
export function assertOpencodeProxyAllowed(
  config: ServerConfig,
  actor: Actor,
  { isWrite, member, segments, permission }: EngineRequest,
): void {
  const refuse = (message: string, code = "forbidden") => new ApiError(403, code, message);
  if (isWrite && actor.scope === "viewer") throw refuse("Viewer tokens are read-only");
  // A server by itself has no window, and its agent would wait for ever. There an owner may reply, whose
  // token the agent never has.
  const mayAllow = member || (actor.scope === "owner" && !getArtifactsPort());
  if (permission !== undefined && !mayAllow) {
    throw refuse("Only the desktop's own window can answer a permission request.");
  }
  // The agent holds the server's own token, and would take its own answer for a person's.
  const isQuestion = segments.some((name) => name === "question" || name === "questions");
  if (isWrite && isQuestion && !member && hasServerToken({ actor, config })) {
    const message =
      "Answer the agent's question in the desktop's own window or with an issued token.";
    throw refuse(message);
  }
  if (!member && isWindowOnly(segments, isWrite)) {
    throw refuse(
      "Only the desktop's own window can read or change the engine's settings and keys.",
    );
  }
  // These writes take a chat's folder from their body, where it can't be confined to this server's
  // folders.
  const [first, ...others] = segments;
  if (isWrite && permission === undefined && first === "api") {
    const message = "The engine's v2 API takes only a permission reply from this server";
    throw refuse(message, "api_write_not_allowed");
  }
  if (isWrite && first === "experimental" && others.includes("move")) {
    const message = "A chat moves only by this server's own route, from one project to another";
    throw refuse(message, "directory_not_allowed");
  }
}

const isWindowOnly = ([first, second]: readonly string[], isWrite: boolean) =>
  first === "auth" ||
  (first === "provider" && isWrite) ||
  (first === "global" && second === "config");

/** Whether a request makes or changes a chat with permission rules of its own. */
export function setsSessionPermission(
  { isWrite, segments }: EngineRequest,
  body: Uint8Array,
): boolean {
  if (!isWrite || segments[0] !== "session" || segments.length > 2) return false;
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

  const found = new Map<string, string>();
  const hold = async (name: string) => {
    const folder = found.get(name) ?? (await heldFolder(held, name));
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
    folders: [...found.values()],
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
