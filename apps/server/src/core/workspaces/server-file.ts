// `server.json`: the operator's settings, among which the server keeps its list of workspaces.
import { dirname, resolve } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { moveRetrying, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import { type ParseError, parse } from "jsonc-parser";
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
  let text: string;
  try {
    text = new TextDecoder().decode(await readNamed(path));
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return {};
    throw refusal(explainFailure(error), error);
  }
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw refusal(`It is not valid JSON (line ${lineOfMistake(text)}).`);
  }
  if (!isRecord(value)) throw refusal("It holds no JSON object.");
  return value;
}

/**
 * For the desktop, which has a list of the projects itself and must start without this file too.
 * Undefined for a file that can't be read. A damaged one is renamed and counts as missing: nobody
 * there would repair it by hand so that changes can be saved.
 */
export async function readDesktopServerFile(
  path: string,
): Promise<Record<string, unknown> | undefined> {
  try {
    return await readServerConfigFile(path);
  } catch (error) {
    console.warn(`[ombrelay-server] starting without the stored settings: ${messageOf(error)}`);
    if (!(error instanceof ApiError) || error.cause !== undefined) return undefined;
    await moveRetrying(path, `${path}.damaged`);
    return {};
  }
}

/**
 * Used instead of the parser's message, which quotes the surrounding text and could show a token.
 */
function lineOfMistake(text: string): number {
  const mistakes: ParseError[] = [];
  parse(text, mistakes, { disallowComments: true });
  return text.slice(0, mistakes[0]?.offset).split("\n").length;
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
  if (config.isFileUnread) {
    const message = `${path} can be read again. Restart the app, so that what it holds about your projects isn't lost.`;
    throw new ApiError(409, "restart_needed", message);
  }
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
