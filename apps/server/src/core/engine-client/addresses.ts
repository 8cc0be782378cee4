// Builds every engine URL, and the headers that carry a folder and credentials.
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";

export const DIRECTORY_HEADER = "x-opencode-directory";

/** How a workspace's engine is reached. A blank address means that it has none. */
export type EngineConnection = { baseUrl: string; authHeader: string | undefined };

/** A project without an engine of its own is served by the server's. */
export function resolveWorkspaceOpencodeConnection(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): EngineConnection {
  const own = workspace.baseUrl?.trim() ?? "";
  const source = own || workspace.workspaceType === "remote" ? workspace : config;
  return {
    baseUrl: source === config ? (config.opencodeBaseUrl?.trim() ?? "") : own,
    authHeader: basicCredentials(source.opencodeUsername, source.opencodePassword),
  };
}

export function basicCredentials(username = "", password = ""): string | undefined {
  if (!username && !password) return undefined;
  return `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
}

const origins = new Map<string, string>();

/** Of an engine's base address only the origin counts: a path in it is dropped. */
export function engineOrigin(baseUrl: string): string {
  let origin = origins.get(baseUrl);
  // Cached, since every request needs it and a run has only a few engines.
  if (!origin) origins.set(baseUrl, (origin = new URL(baseUrl.trim()).origin));
  return origin;
}

export function engineAddress(baseUrl: string, path: string, directory?: string): URL {
  const address = new URL(engineOrigin(baseUrl));
  address.pathname = path;
  if (directory) setOpencodeDirectoryQuery(address, directory);
  return address;
}

/** The engine decodes this one query value a second time, so it is encoded once more. */
export function setOpencodeDirectoryQuery(address: URL, directory: string): void {
  address.searchParams.set("directory", percentEncoded(directory));
}

/** A folder as the directory header carries it: the engine decodes it once. */
export const percentEncoded = (text: string): string => encodeURIComponent(text.toWellFormed());

/**
 * Encodes an id or a name as one path segment. "." and ".." would change the path even when encoded
 * once.
 */
export const pathPiece = (id: string): string =>
  id === "." || id === ".." ? id.replaceAll(".", "%252E") : percentEncoded(id);
