// One record for each project folder, kept among the app's own files.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { readIfPresent } from "@ombrelay/foundation/files/look-up";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  defaultWorkspaceOmbrelayConfig,
  folderRecordFile,
} from "@ombrelay/foundation/workspaces/folder-record";
import { type ExecResult, execResult } from "@ombrelay/types/desktop/exec-result";
import type { WorkspaceOmbrelayConfig } from "@ombrelay/types/desktop/workspaces";
import { pathText } from "../bridge/arguments.ts";
import { replaceOrdinaryFile } from "./ordinary-file.ts";

export type FolderRecords = ReturnType<typeof createFolderRecords>;

export function createFolderRecords(roots: { workspaceConfigs: string }) {
  // Changes run one at a time, so that two folders authorised at the same moment are both kept.
  const writes = createJobQueue();

  const storedText = (folder: string) => readIfPresent(folderRecordFile(roots, folder));

  /** The default record when the folder has none. One that doesn't parse throws. */
  async function read(folder: string): Promise<WorkspaceOmbrelayConfig> {
    const text = await storedText(folder);
    return text === undefined ? defaultWorkspaceOmbrelayConfig(folder) : JSON.parse(text);
  }

  async function save(folder: string, record: unknown): Promise<ExecResult> {
    const file = folderRecordFile(roots, folder);
    await replaceOrdinaryFile(file, jsonText(record));
    return execResult(true, `Wrote ${file}`);
  }

  return {
    readWorkspaceOmbrelayConfig: read,

    writeWorkspaceOmbrelayConfig: (folder: string, record: unknown) =>
      writes.run(() => save(folder, record)),

    /** Writes and returns what `next` makes of the record's stored text, which may be missing. */
    changeRecord: (folder: string, next: (text: string | undefined) => Record<string, unknown>) =>
      writes.run(async () => {
        const record = next(await storedText(folder));
        await save(folder, record);
        return record;
      }),

    async addAuthorizedRoot(input: Record<string, unknown>): Promise<ExecResult> {
      const project = pathText(input.workspacePath);
      const added = pathText(input.folderPath ?? input.authorizedRoot);
      if (!project || !added) throw new Error("workspacePath and folderPath are required");
      return writes.run(async () => {
        const record = fieldsOf(await read(project));
        const known = Array.isArray(record.authorizedRoots) ? record.authorizedRoots : [];
        const authorizedRoots = known.includes(added) ? known : [...known, added];
        return save(project, { ...record, authorizedRoots });
      });
    },
  };
}
