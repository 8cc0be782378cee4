// What an old database's install record says about the organisation plugins' files.
import type { DatabaseSync } from "node:sqlite";
import { pluginFileSegments } from "@ombrelay/foundation/database/install-record-paths";
import { APP_RECORD_ID } from "@ombrelay/foundation/database/row-keys";
import { INSTALL_RECORD_TABLE } from "@ombrelay/foundation/database/tables";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { listIn } from "./json-files.ts";
import { readDocument } from "./rows.ts";

export type InstalledFile = { path: string; objectType: unknown };

/** These were installed in the member's own engine folder, all others in a project. */
export const isGlobalObject = ({ objectType }: InstalledFile) =>
  objectType === "skill" || objectType === "agent" || objectType === "command";

export function installedFilesIn(database: DatabaseSync): InstalledFile[] {
  const record = readDocument(database, INSTALL_RECORD_TABLE, APP_RECORD_ID);
  return Object.values(fieldsOf(record?.plugins))
    .flatMap((plugin) => listIn(fieldsOf(plugin).files).map(fieldsOf))
    .flatMap(({ path, objectType }) => (typeof path === "string" ? { path, objectType } : []));
}

/** The parts of a file's path below ".opencode"; undefined for what is no file, or leads out. */
export function pluginPathParts({ path, objectType }: InstalledFile): string[] | undefined {
  // On Windows a part with a backslash walks out of a folder as ".." does.
  return objectType === "mcp" || path.includes("\\") ? undefined : pluginFileSegments(path);
}
