// The app's own record of what it published: which artifact each file or folder became, and from
// which bytes. The cloud has already acted when a record is written, so a write only ever warns.
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { nonBlank, textFieldsOf } from "@ombrelay/foundation/values/texts";
import type { PublishedVersion } from "@ombrelay/types/artifacts";
import { pathBelow } from "../artifacts/targets.ts";
import type { ServerConfig } from "../config/server-config.ts";
import { isInsideFolder } from "../real-paths/real-paths.ts";
import { publishedTable } from "./published-artifacts-table.ts";
import { readOmbrelayAppConfig } from "./settings-documents.ts";

export type PublishedKey = {
  /** The bound organisation; empty when there is none. */
  organisation: string;
  /** The real path of the granted folder. */
  workspace: string;
  relativePath: string;
};

/** `fingerprint` is the SHA-256 of the source that was published, before any compiling. */
export type PublishedRecord = PublishedVersion & { fingerprint: string };

export type PublishedFields =
  | { published: true; link: string; version: number; artifactId: string; access?: string }
  | { published: false };

/** In the organisation that is chosen now. */
export const publishedFileKey = async (
  config: ServerConfig,
  { workspace, relativePath }: Omit<PublishedKey, "organisation">,
): Promise<PublishedKey> => ({
  organisation: await boundOrganisation(config),
  workspace,
  relativePath,
});

const boundOrganisation = async (config: ServerConfig) =>
  nonBlank((await readOmbrelayAppConfig(config))["brivaneOrgId"]) ?? "";

/** The one spelling of a file's path below its workspace. Both must be real paths. */
export const canonicalRelativePath = (workspace: string, file: string): string =>
  pathBelow(workspace, file).normalize("NFC");

export async function readPublishedRecord(config: ServerConfig, key: PublishedKey) {
  const { readLive } = await publishedTable(config);
  return recordOf(readLive.get(key.organisation, key.workspace, key.relativePath));
}

/**
 * The live record of a file, given by its real path, and the path that it is stored under. That may be
 * an older spelling (other letter case or normalisation, a link), by which the cloud knows the file.
 */
export async function findPublishedRecord(config: ServerConfig, key: PublishedKey, file: string) {
  const exact = await readPublishedRecord(config, key);
  if (exact) return { relativePath: key.relativePath, record: exact };
  for (const row of (await publishedTable(config)).listLive.all(key.organisation, key.workspace)) {
    const [record, relativePath] = [recordOf(row), String(row.path)];
    if (record && (await realPathBelow(key.workspace, relativePath)) === file) {
      return { relativePath, record };
    }
  }
  return null;
}

/** Returns whether the record could be written. */
export const rememberPublished = async (
  config: ServerConfig,
  key: PublishedKey,
  published: PublishedVersion,
  bytes: Uint8Array,
): Promise<boolean> => {
  const written = await warnOnFailure("keep the record of a published artifact", async () => {
    const { write } = await publishedTable(config);
    return write.run({ ...key, ...published, fingerprint: digestOf(bytes), now: Date.now() });
  });
  return written !== undefined;
};

/** The rows stay, so that the Artifacts list can tell a withdrawn file from one never published. */
export const markPublishedArtifactWithdrawn = (config: ServerConfig, id: string) =>
  warnOnFailure("mark the record of a withdrawn artifact", async () => {
    (await publishedTable(config)).markWithdrawn.run(Date.now(), id);
  });

/** `folders` are the known spellings of the workspace's folder. Its artifacts stay in the cloud. */
export const forgetPublishedWorkspace = (config: ServerConfig, folders: readonly string[]) =>
  warnOnFailure("forget the records of a forgotten workspace", async () => {
    const { forget } = await publishedTable(config);
    for (const folder of new Set(folders)) forget.run(folder);
  });

export const READ_RECORDS = "read the records of published artifacts";

/** By canonical path: what became of each file of a workspace, and when it was last published. */
export async function publishedFieldsByPath(config: ServerConfig, workspace: string) {
  const rows = await warnOnFailure(READ_RECORDS, async () =>
    (await publishedTable(config)).list.all(await boundOrganisation(config), workspace),
  );
  const byPath = new Map<string, { fields: PublishedFields; at: number }>();
  for (const row of rows ?? []) {
    const fields = publishedFieldsOf(row);
    if (!fields || typeof row.updatedAt !== "number") continue;
    const real = await realPathBelow(workspace, String(row.path));
    const isInside = real !== undefined && isInsideFolder(workspace, real);
    const path = isInside
      ? canonicalRelativePath(workspace, real)
      : String(row.path).normalize("NFC");
    if (fields.published || !byPath.has(path)) byPath.set(path, { fields, at: row.updatedAt });
  }
  return byPath;
}

/** Runs the work. If it fails, logs "could not" with `what` and returns undefined. */
export async function warnOnFailure<Result>(what: string, work: () => Promise<Result>) {
  try {
    return await work();
  } catch (error) {
    console.warn(`[artifacts] could not ${what}:`, messageOf(error));
    return undefined;
  }
}

type Row = Record<string, unknown>;

function recordOf(row: Row | undefined): PublishedRecord | null {
  const texts = textFieldsOf(row, "id", "link", "access", "fingerprint");
  return texts && typeof row?.version === "number" ? { ...texts, version: row.version } : null;
}

const KNOWN_ACCESS = ["owner", "organization", "members"];

function publishedFieldsOf(row: Row): PublishedFields | undefined {
  if (row.withdrawnAt !== null) return { published: false };
  const record = recordOf(row);
  if (!record) return undefined;
  const { id, link, version, access } = record;
  const known = KNOWN_ACCESS.includes(access) && { access };
  return { published: true, link, version, artifactId: id, ...known };
}

const realPathBelow = (workspace: string, relativePath: string) =>
  realpath(join(workspace, relativePath)).catch(() => undefined);
