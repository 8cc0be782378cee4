// The member's local projects, from the desktop's list into the local server's configuration file.
import { existsSync } from "node:fs";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { realPathOrSame } from "@ombrelay/foundation/files/look-up";
import { pathKeyOf } from "@ombrelay/foundation/files/paths";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf, textsIn } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceName } from "@ombrelay/foundation/workspaces/folder-record";
import { readJsonFile } from "../../workspaces/json-file.ts";
import { ALREADY_THERE, DONE, type MoveStepContext, type MoveStepResult } from "../step.ts";
import { listIn, notAdded, placeJson, replaceJson } from "./json-files.ts";

/**
 * Builds the list of local projects from two old files and adds the new ones to the server's
 * configuration. The desktop's list decides which projects there are, and the server's old file
 * only supplies details for the same folder. Folders are matched by keys made from the written
 * path and the real path, so that a link and its destination count as one. readProjects does this
 * without writing anything, which lets other steps use its ids and folders too.
 */
type Entry = Record<string, unknown>;

/**
 * A project's keys cover its main folder alone. Its extra folders are found in the folders list
 * and have to be turned into keys separately, with keysOfAll.
 */
export type Project = {
  /** Every form in which its folder may be compared. */
  keys: string[];
  /** Its folder, then its other folders. */
  folders: string[];
  /** The desktop's id for it, and the server's. */
  ids: string[];
  /** Its entry in the server's file. */
  record: Entry & { path: string };
};

export async function moveProjects(context: MoveStepContext): Promise<MoveStepResult> {
  const projects = await readProjects(context.old, context.skipped);
  if (projects.length === 0) return DONE;
  const target = context.roots.server.configFile;
  // A missing file counts as an empty configuration. One that exists but holds no JSON object ends
  // the step as failed, so it isn't replaced by a document with nothing but the moved projects.
  const stored = existsSync(target) ? readJsonObject(target) : {};
  if (!stored) return await notAdded(target, "projects");

  const entries = listIn(stored.workspaces);
  // Need not grow during the loop, because readProjects has already dropped projects that share a
  // folder key.
  const known = await keysOfAll(textsIn(entries.map((entry) => fieldsOf(entry).path)));
  const missing: Project["record"][] = [];
  for (const { keys, record } of projects) {
    if (keys.some((key) => known.has(key)))
      context.skipped(`project ${record.path}`, ALREADY_THERE);
    else missing.push(record);
  }
  if (missing.length === 0) return DONE;

  // Existing entries stay first and unchanged, and the file's other settings are kept by the
  // spread.
  const document = { ...stored, workspaces: [...entries, ...missing] };
  // When placeJson didn't place the file, no project is reported as copied.
  if (existsSync(target)) await replaceJson(target, document);
  else if (!(await placeJson(context, target, document))) return DONE;
  for (const { path } of missing) context.copied(`project ${path}`);
  return DONE;
}

/** The local projects of the desktop's list, with what the server's file knew about each. */
export async function readProjects(
  old: MoveStepContext["old"],
  skipped: MoveStepContext["skipped"] = () => {},
): Promise<Project[]> {
  // An entry is stored under each of its folder's keys. If two entries share a key, the later one
  // replaces the earlier.
  const served = new Map<string, Entry>();
  for (const entry of await workspacesIn(old.server.configFile)) {
    if (entry.workspaceType === "remote" || !isFilled(entry.path)) continue;
    for (const key of await folderKeys(entry.path)) served.set(key, entry);
  }

  const projects: Project[] = [];
  for (const entry of await workspacesIn(old.desktop.workspacesFile)) {
    const { path, id } = entry;
    const label = [path, entry.name, id].find(isFilled) ?? "unnamed";
    if (entry.workspaceType === "remote") skipped(label, "remote project, never moved");
    else if (!isFilled(path) || !isFilled(id)) skipped(label, "no folder or id");
    else {
      const keys = await folderKeys(path);
      // A folder listed first through a link has the link's key and the real path's key. Listed
      // again by its real path it shares the second, so it is dropped without a report and the
      // first entry stands.
      if (projects.some((earlier) => earlier.keys.some((key) => keys.includes(key)))) continue;
      // The written path is tried before the real one. A project the server didn't know gets an
      // empty object, which leads to the defaults in describeProject.
      const known = keys.map((key) => served.get(key)).find(Boolean) ?? {};
      projects.push({ keys, ...describeProject({ ...entry, path, id }, known) });
    }
  }
  return projects;
}

/**
 * The server's id wins for the record, but both ids are kept, as old rows may be filed under
 * either. With "a" in the desktop's list and "b" in the server's file, the record gets "b" and ids
 * is ["a", "b"]; without a server id, it is just ["a"]. Name and preset come from the desktop's
 * entry, extra folders and the dismissed note from the server's.
 */
function describeProject(listed: Entry & { path: string; id: string }, served: Entry) {
  const { path, name, preset } = listed;
  const extraFolders = textsIn(served.extraFolders);
  const id = isFilled(served.id) ? served.id : listed.id;
  return {
    folders: [path, ...extraFolders],
    ids: [...new Set([listed.id, id])],
    record: {
      id,
      path,
      name: isFilled(name) ? name : defaultWorkspaceName(path),
      preset: isFilled(preset) ? preset : "starter",
      workspaceType: "local",
      displayName: textOf(listed.displayName) || undefined,
      extraFolders: extraFolders.length > 0 ? extraFolders : undefined,
      repositoryNoteDismissed: served.repositoryNoteDismissed === true || undefined,
    },
  };
}

const isFilled = (value: unknown): value is string => nonBlank(value) !== undefined;

/**
 * A file without a list of workspaces gives an empty array, and list items that are no objects are
 * dropped.
 */
export const workspacesIn = async (file: string): Promise<Entry[]> =>
  listIn(fieldsOf((await readJsonFile(file)).value).workspaces).filter(isRecord);

/** The folder as it is written and, when it exists, as its real path. */
async function folderKeys(folder: string): Promise<string[]> {
  const real = await realPathOrSame(folder);
  return [...new Set([pathKeyOf(folder), pathKeyOf(real)])];
}

/**
 * One flat set for all the folders, with one or two keys for each.
 */
export const keysOfAll = async (folders: string[]) =>
  new Set((await Promise.all(folders.map(folderKeys))).flat());
