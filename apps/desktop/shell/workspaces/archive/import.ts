// Unpacks a workspace archive for a new, empty project. Everything is read and checked before the
// first file is written.
import { mkdir, readdir, readFile, stat } from "node:fs/promises";
import { setImmediate as yieldToEventLoop } from "node:timers/promises";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import {
  defaultWorkspaceName,
  defaultWorkspaceOmbrelayConfig,
} from "@ombrelay/foundation/workspaces/folder-record";
import { readAppLanguage } from "../../runtime/stored-settings.ts";
import type { FolderRecords } from "../folder-records.ts";
import { replaceOrdinaryFile } from "../ordinary-file.ts";
import { requireConsent, type ShowMessageBox } from "./consent.ts";
import { assertArchiveSize } from "./contents.ts";
import { planImport } from "./import-plan.ts";
import { listZipEntries, readZipEntryData } from "./read-zip.ts";

const DEFAULT_PRESET = "starter";

type Request = { archivePath: string; targetDir: string; name: string | undefined };
type Needs = { roots: Roots; records: FolderRecords; showMessageBox: ShowMessageBox };

/**
 * The order matters: unpack and both questions can throw, so they come before mkdir, the first
 * write. A refusal therefore leaves the disk as it was.
 */
export async function importWorkspaceConfig(
  { archivePath, targetDir, name }: Request,
  { roots, records, showMessageBox }: Needs,
): Promise<{ workspaceName: string; preset: string }> {
  // A folder that doesn't exist yet counts as empty; mkdir makes it below.
  const present = await readdir(targetDir).catch(() => []);
  if (present.length > 0) throw new Error("Target folder must be empty");

  const { files, recordText } = await unpack(archivePath, roots);
  const plugins = files.filter(({ isPlugin }) => isPlugin).map(({ entry }) => entry.name);
  const asked = { showMessageBox, language: readAppLanguage(roots) };
  await requireConsent("plugins", plugins, asked);
  const replaced: string[] = [];
  for (const { path, data, entry } of files) {
    // A file that is missing, or the same byte for byte, needs no question. An empty file does
    // count as present, since its buffer is still an object.
    const there = await readFile(path).catch(unlessMissing);
    if (there && !there.equals(data)) replaced.push(entry.name);
  }
  await requireConsent("replaced", replaced, asked);

  await mkdir(targetDir, { recursive: true });
  for (const { path, data } of files) await replaceOrdinaryFile(path, data);

  // The archive's record goes before one already stored for this folder. With neither, the empty
  // text yields no record and the default is written.
  const record = await records.changeRecord(targetDir, (storedText) => {
    const found = jsonIn(recordText ?? storedText ?? "");
    // An archive can't authorise folders on this computer.
    return isRecord(found)
      ? { ...found, authorizedRoots: [targetDir] }
      : defaultWorkspaceOmbrelayConfig(targetDir, DEFAULT_PRESET);
  });
  const workspace = fieldsOf(record.workspace);
  // A name from the caller wins, then the record's unless it is blank, then one made from the
  // folder.
  return {
    workspaceName: name ?? nonBlank(workspace.name) ?? defaultWorkspaceName(targetDir),
    preset: nonBlank(workspace.preset) ?? DEFAULT_PRESET,
  };
}

async function unpack(archivePath: string, roots: Roots) {
  // Checked before the read, so that a file over the limit is never loaded into memory.
  assertArchiveSize((await stat(archivePath)).size);
  const zip = await readFile(archivePath);
  const { files: planned, record } = planImport(listZipEntries(zip), roots);
  // The declared sizes can be trusted, because no entry is inflated beyond its own.
  const recordBytes = record?.uncompressedSize ?? 0;
  assertArchiveSize(planned.reduce((sum, { entry }) => sum + entry.uncompressedSize, recordBytes));

  const files = [];
  for (const file of planned) {
    files.push({ ...file, data: readZipEntryData(zip, file.entry) });
    // Reading an entry is synchronous, so without this pause a large archive would hold up
    // everything else in the process until its last entry.
    await yieldToEventLoop();
  }
  // The plan keeps the record apart from the files, so it is read here and reaches the disk
  // through changeRecord, not as a copied file.
  return { files, recordText: record && readZipEntryData(zip, record).toString() };
}
