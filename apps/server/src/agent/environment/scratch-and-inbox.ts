// The folders the app keeps for each project outside it: the agent's scratch folder and the inbox of
// attached files. Both follow from the project's path, so nobody has to ask the server for them.
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { projectFolderKey } from "../../core/added-folders/project-folders.ts";
import { projectFoldersFilePath } from "../../core/added-folders/read-record.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { INBOX_ROOT_ENV, SCRATCH_ROOT_ENV } from "./engine-variables.ts";

/**
 * Inside a project's folder: where older versions kept attached files. They are still read there.
 */
export const INBOX_DIR = join(".opencode", "ombrelay", "inbox");

/** Inside an inbox: the text copies, and a folder for each chat with the files attached to it. */
export const ATTACHMENTS_DIR = "chat-attachments";

/** Inside an inbox: the text copies of the project's own documents. */
export const DOCUMENT_COPIES_DIR = "document-copies";

/** Inside the scratch folder: a folder for each chat with the archives that it unpacked. */
export const UNPACKED_DIR = "unpacked";

const ROOTS = [SCRATCH_ROOT_ENV, INBOX_ROOT_ENV] as const;

/**
 * The path that the chat's project goes by: its real one, unless the folder was moved and a link
 * stands in its place. Then the project keeps the path of that link.
 */
export function projectPathOf(directory: string, env: Environment): string {
  const [folder, real] = [resolve(directory), realPathNow(directory, ".")];
  if (folder === real) return real;
  const projects = readJsonObject(projectFoldersFilePath(env["OPENCODE_CONFIG"]) ?? "");
  return projects && projectFolderKey(folder) in projects ? folder : real;
}

function keptIn(name: (typeof ROOTS)[number], directory: string, env: Environment) {
  const root = environmentValue(env, name);
  return root && join(root, workspaceIdForPath(projectPathOf(directory, env)));
}

/** The scratch folder the app keeps; none where it keeps none. */
export const keptScratchDirFor = (directory: string, env: Environment = process.env) =>
  keptIn(SCRATCH_ROOT_ENV, directory, env);

export const scratchDirFor = (directory: string, env: Environment = process.env): string =>
  keptScratchDirFor(directory, env) ?? tmpdir();

/** How a text for the model names the scratch folder. */
export const scratchWording = (directory: string, env: Environment = process.env): string =>
  keptScratchDirFor(directory, env) ?? `the system temp directory (${tmpdir()})`;

/** The inbox in the agent area; none where the app keeps none. */
export const keptInboxDirFor = (directory: string, env: Environment = process.env) =>
  keptIn(INBOX_ROOT_ENV, directory, env);

/** The inbox that new attachments go to. */
export const inboxDirFor = (directory: string, env: Environment = process.env): string =>
  keptInboxDirFor(directory, env) ?? join(directory, INBOX_DIR);

/** Where the text copies of attached files are put. */
export const attachmentsDirFor = (directory: string, env: Environment = process.env): string =>
  join(inboxDirFor(directory, env), ATTACHMENTS_DIR);

/** Where those of the project's own documents are put. */
export const documentCopiesDirFor = (directory: string, env: Environment = process.env): string =>
  join(inboxDirFor(directory, env), DOCUMENT_COPIES_DIR);

/**
 * Returns the scratch folder and the inbox for the path that a project goes by. Links in their place are not
 * followed: the agent can write there, and could use a link to gain access to any folder.
 */
export function keptPlaces(env: Environment): (project: string) => string[] {
  const roots = ROOTS.flatMap((name) => environmentValue(env, name) ?? []);
  const real = roots.map((root) => realPathNow(root, "."));
  return (project) => real.map((root) => join(root, workspaceIdForPath(project)));
}
