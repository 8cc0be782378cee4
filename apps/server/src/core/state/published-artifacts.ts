// The app's own record of what it published: which artifact each file or folder became, and from
// which bytes. The cloud has already acted when a record is written, so a write only ever warns.
import { realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { eventualRealPath } from "@ombrelay/foundation/files/look-up";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { nonBlank, textFieldsOf, textOf } from "@ombrelay/foundation/values/texts";
import type { PublishedVersion } from "@ombrelay/types/artifacts";
import { pathBelow } from "../artifacts/targets.ts";
import type { ServerConfig } from "../config/server-config.ts";
import { getArtifactsPort } from "../desktop-slots/artifacts-port.ts";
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

/** A file's place among the records, whether it has a record or not. */
export type PublishedPlace = PublishedKey & {
  /** What the cloud's key of the file is made of: the path that it was first published under. */
  keyPath: string;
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

/**
 * The live record of a file or folder, given by its real path, and its place, which may have an older
 * spelling (other letter case or normalisation, a link). The record is null when the signed-in member
 * hasn't published the file. `spelled` is its path as the key of a first publish is made of it.
 */
export async function findPublished(
  config: ServerConfig,
  key: PublishedKey,
  file: string,
  spelled = key.relativePath,
): Promise<{ place: PublishedPlace; record: PublishedRecord | null }> {
  const { listLive } = await publishedTable(config);
  const rows = listLive.all(key.organisation, key.workspace).filter(recordOf);
  const exact = rows.find(({ path }) => path === key.relativePath);
  const row = exact ?? (await rowOfFile(rows, key.workspace, file));
  if (!row) {
    return { place: { ...key, keyPath: unusedKeyPath(spelled, rows) }, record: null };
  }
  const relativePath = String(row.path);
  const keyPath = textOf(row.keyPath) ?? (exact ? spelled : relativePath);
  return {
    place: { ...key, relativePath, keyPath },
    record: isOthers(row, await signedInMember()) ? null : recordOf(row),
  };
}

/** Whether the signed-in member's live pages in their other organisations include such a one. */
export const isPublishedElsewhere = async (
  config: ServerConfig,
  isIt: (page: Record<"id" | "workspace" | "path", unknown>) => boolean,
) =>
  await warnOnFailure(READ_RECORDS, async () => {
    const { listElsewhere } = await publishedTable(config);
    const member = await signedInMember();
    return listElsewhere
      .all(await boundOrganisation(config))
      .some(
        (row) =>
          !isOthers(row, member) && isIt({ id: row.id, workspace: row.workspace, path: row.path }),
      );
  });

/** The link of the path's live page, if another member has published it on this computer. */
export const linkOfOtherMember = (
  config: ServerConfig,
  { workspace, relativePath }: Omit<PublishedKey, "organisation">,
) =>
  warnOnFailure(READ_RECORDS, async () => {
    const { listLive } = await publishedTable(config);
    const member = await signedInMember();
    const rows = listLive.all(await boundOrganisation(config), workspace);
    return recordOf(rows.find((row) => row.path === relativePath && isOthers(row, member)))?.link;
  });

async function rowOfFile(rows: Row[], workspace: string, file: string) {
  for (const row of rows) {
    if ((await realPathBelow(workspace, String(row.path))) === file) return row;
  }
  return undefined;
}

/** A renamed page keeps its key, so a new file at its old path needs one that no path has. */
function unusedKeyPath(path: string, rows: Row[]): string {
  const used = new Set(rows.map(({ keyPath }) => keyPath));
  let unused = path;
  for (let next = 2; used.has(unused); next += 1) unused = `${path}//${next}`;
  return unused;
}

/** Null when nobody is signed in, or when that can't be read. */
const signedInMember = () =>
  Promise.try(() => getArtifactsPort()?.memberId?.() ?? null).catch(() => null);

/** Colleagues may use one computer account. The cloud keeps the pages of each apart. */
const isOthers = ({ member }: Row, signedIn: string | null) =>
  typeof member === "string" && signedIn !== null && member !== signedIn;

/** Returns whether the record could be written. */
export const rememberPublished = async (
  config: ServerConfig,
  place: PublishedPlace,
  published: PublishedVersion,
  bytes: Uint8Array,
): Promise<boolean> => {
  const written = await warnOnFailure("keep the record of a published artifact", async () => {
    const { write } = await publishedTable(config);
    const [fingerprint, member] = [digestOf(bytes), await signedInMember()];
    return write.run({ ...place, ...published, fingerprint, member, now: Date.now() });
  });
  return written !== undefined;
};

/** The rows stay, so that the Artifacts list can tell a withdrawn file from one never published. */
export const markPublishedArtifactWithdrawn = (config: ServerConfig, id: string) =>
  warnOnFailure("mark the record of a withdrawn artifact", async () => {
    (await publishedTable(config)).markWithdrawn.run(Date.now(), id);
  });

/** Keeps the records with a file or folder that was renamed in the app. Its pages keep their links. */
export const followRename = (config: ServerConfig, ...names: [from: string, to: string]) =>
  warnOnFailure("keep the records of a renamed page", async () => {
    const { folders, rename } = await publishedTable(config);
    const [from = "", to = ""] = await Promise.all(names.map(realEntryPath));
    for (const folder of folders.all().map(({ workspace }) => String(workspace))) {
      if (!isInsideFolder(folder, from) || !isInsideFolder(folder, to)) continue;
      const paths = {
        from: canonicalRelativePath(folder, from),
        to: canonicalRelativePath(folder, to),
      };
      rename.run({ folder, ...paths });
    }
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
  const member = await signedInMember();
  for (const row of rows ?? []) {
    const fields = publishedFieldsOf(row);
    if (isOthers(row, member) || !fields || typeof row.updatedAt !== "number") continue;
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

/** A final link is not followed: it is what was renamed. */
const realEntryPath = async (path: string) =>
  join(await eventualRealPath(dirname(path)), basename(path));

const realPathBelow = (workspace: string, relativePath: string) =>
  realpath(join(workspace, relativePath)).catch(() => undefined);
