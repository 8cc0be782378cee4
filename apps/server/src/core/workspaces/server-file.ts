// `server.json`: the operator's settings, among which the server keeps its list of workspaces.
import { dirname, resolve } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { moveRetrying, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn, jsonText } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import { projectFolderKey } from "../added-folders/project-folders.ts";
import type { ServerConfig } from "../config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import { ApiError } from "../http/errors.ts";
import { buildWorkspaceInfos, serializeWorkspaceConfigEntry } from "./entries.ts";

/** The file's top-level object; an empty one when there is no file. */
export async function readServerConfigFile(path: string): Promise<Record<string, unknown>> {
  const refusal = (error: string, cause?: unknown) => {
    const message = `Failed to parse server config ${path}. ${error}`;
    return new ApiError(422, "invalid_json", message, { path, error }, { cause });
  };
  const bytes = await readNamed(path).catch((error: unknown) => {
    if (errorCodeOf(error) === "ENOENT") return undefined;
    throw refusal(explainFailure(error), error);
  });
  if (!bytes) return {};
  // The parser's own message would quote the text, and could show a token.
  const value = jsonIn(new TextDecoder().decode(bytes));
  if (!isRecord(value)) throw refusal("It holds no valid JSON object.");
  return value;
}

/**
 * For the desktop, which has a list of the projects itself and must start without this file too. A
 * damaged one is renamed: nobody there would repair it by hand so that changes can be saved.
 */
export async function readDesktopServerFile(path: string): Promise<Record<string, unknown>> {
  try {
    return await readServerConfigFile(path);
  } catch (error) {
    console.warn(`[ombrelay-server] starting without the stored settings: ${messageOf(error)}`);
    const isDamaged = error instanceof ApiError && error.cause === undefined;
    if (isDamaged) await moveRetrying(path, `${path}.damaged`);
    return {};
  }
}

// One queue for the process: of two overlapping changes the later would otherwise undo the earlier.
const writes = createJobQueue();

type Served = Pick<ServerConfig, "workspaces" | "authorizedRoots">;
/** Returns what it changes. It is called for the file's lists, and then for the running server's. */
export type ServedChange = (served: Served) => Partial<Served>;

/**
 * Changes which workspaces are listed and which folders may be served. A change that can't be saved
 * isn't made. False when the server has no file.
 */
export const persistServerWorkspaceState = (
  config: ServerConfig,
  change: ServedChange,
): Promise<boolean> =>
  writes.run(async () => {
    const path = config.configPath.trim();
    if (path) await changeFile(path, config, change);
    Object.assign(config, change(config));
    return path !== "";
  });

/** The file may list more than this server was started for, and another one can write there, too. */
async function changeFile(path: string, config: ServerConfig, change: ServedChange): Promise<void> {
  const content = await readServerConfigFile(path);
  const folder = dirname(resolve(path));
  const { workspaces: list } = content;
  const stored = await buildWorkspaceInfos(
    Array.isArray(list) ? list.filter(isRecord) : [],
    folder,
  );
  const roots = textsIn(content["authorizedRoots"]).map((root) => resolve(folder, root));
  const served = {
    workspaces: eachOnce([...stored, ...config.workspaces]),
    authorizedRoots: [...config.authorizedRoots, ...roots],
  };
  const { workspaces, authorizedRoots } = { ...served, ...change(served) };
  const changed = {
    workspaces: workspaces.map(serializeWorkspaceConfigEntry),
    authorizedRoots: [...new Set(textsIn(authorizedRoots).map((root) => resolve(root)))],
  };
  await replaceFileWhole(path, jsonText({ ...content, ...changed }));
}

/** A folder can be given in two spellings, and older versions could list one twice. */
export const eachOnce = (workspaces: readonly WorkspaceInfo[]): WorkspaceInfo[] =>
  workspaces.filter(
    (one, at) => workspaces.findIndex((other) => isSameWorkspace(one, other)) === at,
  );

const isSameWorkspace = (one: WorkspaceInfo, other: WorkspaceInfo): boolean =>
  one.id === other.id ||
  (isProject(one) &&
    isProject(other) &&
    projectFolderKey(one.path) === projectFolderKey(other.path));
