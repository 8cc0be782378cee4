// A workspace's id: short, and the same wherever it is worked out from the same folder or address.
import { realpath } from "node:fs/promises";
import { resolve } from "node:path";
import { givenPath } from "../files/look-up.ts";
import { lookPatiently } from "../files/patient-looks.ts";
import { digestOf } from "../values/secrets.ts";

/** Before the id that another local server gives its own workspace. */
const REMOTE_ID_PREFIX = "rem_";

const hashedId = (key: string) => `ws_${digestOf(key).slice(0, 12)}`;

/** A scratch folder is named by its project's id. Nothing else in the scratch root is one. */
export const SCRATCH_DIR_NAME = /^ws_[0-9a-f]{12}$/;

const remoteKey = (kind: string, address: string, place = "") =>
  [kind, address.trim(), ...(place.trim() ? [place.trim()] : [])].join("::");

/** The id of the project in a folder, named as `normalizeWorkspacePath` names it. */
export const workspaceIdForPath = (path: string): string => hashedId(path);

/** The id of a remote engine, or of one folder there. */
export const workspaceIdForRemote = (baseUrl: string, directory?: string): string =>
  hashedId(remoteKey("remote", baseUrl, directory));

/** The id of a remote local server that the configuration names without one. */
export const workspaceIdForOmbrelay = (hostUrl: string, remoteId?: string): string =>
  hashedId(remoteKey("ombrelay", hostUrl, remoteId));

/** The id under which another local server's workspace is known here. */
export function ombrelayRemoteWorkspaceId(hostUrl: string, remoteId?: string): string {
  const id = remoteId?.trim() || parseOmbrelayWorkspaceIdFromUrl(hostUrl);
  return id ? `${REMOTE_ID_PREFIX}${id}` : workspaceIdForRemote(hostUrl);
}

/** The workspace of an id, also when the caller knows it as another computer's. */
export function findWorkspace<Workspace extends { id: string }>(
  workspaces: readonly Workspace[],
  id: string,
): Workspace | undefined {
  const withId = (wanted: string) => workspaces.find((workspace) => workspace.id === wanted);
  const asked = id.trim();
  const isAlias = asked.startsWith(REMOTE_ID_PREFIX);
  return withId(asked) ?? (isAlias ? withId(asked.slice(REMOTE_ID_PREFIX.length)) : undefined);
}

/** A file's or folder's name for a workspace: a remote server reports ids as it likes. */
export const fileNameForWorkspaceId = (id: string): string =>
  /^[A-Za-z0-9_-]{1,64}$/.test(id) ? id : digestOf(id);

/** A project's folder as the app names it: absolute, and its real path when that can be read soon. */
export async function normalizeWorkspacePath(path: string, base = "."): Promise<string> {
  if (!path.trim()) return "";
  const full = resolve(base, path.trimStart());
  return lookPatiently(full, async () => realpath(await givenPath(full))).catch(() => full);
}

/**
 * The project that has the folder, whichever path names it. A project's own path can be a link by
 * now, when its folder was moved, as to a cloud drive.
 */
export async function findProjectOfFolder<Project extends { path: string }>(
  projects: readonly Project[],
  folder: string,
): Promise<Project | undefined> {
  const [real, ...others] = await Promise.all(
    [folder, ...projects.map(({ path }) => path)].map((path) => normalizeWorkspacePath(path)),
  );
  return projects[others.findIndex((other) => other && other === real)];
}

// A local server's address may go on to one of its workspaces: "/workspace/ID", or "/w/ID" as older
// versions wrote it.

/** The text as an address with a path; none for a host and port without a scheme. */
function addressOf(text: string): URL | undefined {
  const url = URL.parse(text);
  return url?.pathname.startsWith("/") ? url : undefined;
}

function mountIn(url: URL) {
  const segments = url.pathname.split("/").filter(Boolean);
  const place = segments.indexOf(segments.includes("workspace") ? "workspace" : "w");
  const id = place < 0 ? undefined : segments[place + 1];
  return id === undefined ? undefined : { before: segments.slice(0, place).join("/"), id };
}

const MOUNT_AND_REST = /\/(?:workspace|w)\/([^/?#]+).*/s;

export function parseOmbrelayWorkspaceIdFromUrl(address?: string | null): string | undefined {
  const text = address?.trim() ?? "";
  const url = addressOf(text);
  const id = url ? mountIn(url)?.id : MOUNT_AND_REST.exec(text)?.[1];
  try {
    return id && decodeURIComponent(id);
  } catch {
    return id;
  }
}

export function stripOmbrelayWorkspaceMount(address?: string | null): string | undefined {
  const text = address?.trim();
  if (!text) return undefined;
  const url = addressOf(text);
  if (!url) return text.replace(MOUNT_AND_REST, "").replace(/\/+$/, "") || text;
  const mount = mountIn(url);
  if (mount) url.pathname = mount.before;
  return url.href.replace(/\/+$/, "");
}
