// Packs a project's engine configuration into a workspace archive.
import type { Dirent } from "node:fs";
import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { findSecrets } from "@ombrelay/skills/secrets";
import type { WorkspaceEntry, WorkspaceExport } from "@ombrelay/types/desktop/workspaces";
import { projectPathOf } from "../entries.ts";
import {
  type ArchiveFile,
  assertArchiveSize,
  CONFIG_FILE_NAME,
  CONFIG_FOLDER_NAME,
  isSecretName,
  MANIFEST_NAME,
} from "./contents.ts";
import { buildZip } from "./write-zip.ts";

export async function exportWorkspaceConfig({
  workspace,
  outputPath,
}: {
  workspace: WorkspaceEntry;
  outputPath: string;
}): Promise<WorkspaceExport> {
  const path = projectPathOf(workspace);
  if (!path) throw new Error("Workspace export is only supported for local workspaces");
  const project = await realpath(path).catch(() => undefined);
  if (!project) throw new Error(`Workspace path not found: ${path}`);

  const found = await collectWorkspaceEntries(project);
  const wanted = found.filter((name) => !isSecretName(name));
  if (wanted.length === 0) throw new Error("No workspace config files found to export");

  const files = (await readInside(project, wanted)).filter(
    ({ name, data }) => !SETTINGS.test(name) || !holdsSecret(data.toString()),
  );
  const hasSecret = (name: string) => isSecretName(name) || !files.some((one) => one.name === name);
  const excluded = found.filter(hasSecret);
  const manifest = jsonText({
    version: 1,
    createdAtMs: Date.now(),
    workspace: { id: workspace.id, name: workspace.name, path: workspace.path },
    included: files.map(({ name }) => name),
    excluded,
  });
  const zip = buildZip([...files, { name: MANIFEST_NAME, data: Buffer.from(manifest) }]);
  assertArchiveSize(zip.length);
  // Readable by the member alone: it may lie in a folder that others can read.
  await replaceFileWhole(outputPath, zip, { move: renameWithRetry });
  return { outputPath, included: files.length, excluded };
}

/** The engine's settings, where connectors and providers have their keys. */
const SETTINGS = /(?:^|\/)opencode\.jsonc?$/;

/** JSON puts quotes between a secret and its name or flag, and a header names the kind of login. */
const holdsSecret = (text: string) =>
  findSecrets(text.replace(/["']\s*[:,]\s*["']/g, ":")).length > 0 ||
  /\b(?:bearer|basic)\s+[\w.~+/=-]{16}/i.test(text);

const entriesOf = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(() => []);

/** The entry names of the project's configuration files. No link is followed. */
async function collectWorkspaceEntries(project: string): Promise<string[]> {
  const top = await entriesOf(project);
  const hasFile = top.some((entry) => entry.name === CONFIG_FILE_NAME && entry.isFile());
  const hasFolder = top.some((entry) => entry.name === CONFIG_FOLDER_NAME && entry.isDirectory());
  const below = hasFolder ? await Array.fromAsync(collectFiles(project, CONFIG_FOLDER_NAME)) : [];
  return hasFile ? [CONFIG_FILE_NAME, ...below] : below;
}

async function* collectFiles(project: string, folder: string): AsyncGenerator<string> {
  for (const entry of await entriesOf(join(project, folder))) {
    if (entry.isDirectory()) yield* collectFiles(project, `${folder}/${entry.name}`);
    else if (entry.isFile()) yield `${folder}/${entry.name}`;
  }
}

/** Leaves out a file that has gone, or has become a link out of the project, since it was listed. */
async function readInside(project: string, names: string[]): Promise<ArchiveFile[]> {
  const files: ArchiveFile[] = [];
  let bytes = 0;
  for (const name of names) {
    const real = await realpath(join(project, name)).catch(() => undefined);
    if (!real || real === project || !isOrLiesIn(project, real)) continue;
    bytes += (await stat(real)).size;
    assertArchiveSize(bytes);
    files.push({ name, data: await readFile(real) });
  }
  return files;
}
