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

export type PublishedPage = PublishedKey &
  PublishedRecord & {
    /** As in `PublishedPlace`. Older versions of the app recorded none. */
    keyPath: string | undefined;
    updatedAt: number;
    isLive: boolean;
    /** Whether it was published in the organisation that is chosen now. */
    isHere: boolean;
    /** Colleagues may use one computer account. The cloud keeps the pages of each apart. */
    isOthers: boolean;
  };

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

/** Everything that was published from this computer, newest first. Callers filter. */
async function publishedPages(config: ServerConfig): Promise<PublishedPage[]> {
  const { list } = await publishedTable(config);
  const organisation = await boundOrganisation(config);
  const signedIn = await signedInMember();
  return list.all().flatMap((row) => {
    const { version, updatedAt, member } = row;
    const key = textFieldsOf(row, "organisation", "workspace", "relativePath");
    const texts = textFieldsOf(row, "id", "link", "access", "fingerprint");
    if (!key || !texts || typeof version !== "number" || typeof updatedAt !== "number") return [];
    return {
      ...key,
      ...texts,
      version,
      updatedAt,
      keyPath: textOf(row.keyPath),
      isLive: row.withdrawnAt === null,
      isHere: key.organisation === organisation,
      isOthers: typeof member === "string" && signedIn !== null && member !== signedIn,
    };
  });
}

/** The pages that the member, or a colleague in the same organisation, has online. */
export const onlinePages = async (config: ServerConfig): Promise<PublishedPage[]> => {
  const pages = await warnOnFailure(READ_RECORDS, () => publishedPages(config));
  return (pages ?? []).filter((page) => page.isLive && (page.isHere || !page.isOthers));
};

/** Whether the member published it, in the organisation that is chosen now. */
export const isOwn = ({ isHere, isOthers }: PublishedPage): boolean => isHere && !isOthers;

export const isInAnotherOrganisation = async (config: ServerConfig, id: string) =>
  (await onlinePages(config)).some((page) => page.id === id && !page.isHere);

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
  const pages = (await publishedPages(config)).filter(
    ({ isLive, organisation, workspace }) =>
      isLive && organisation === key.organisation && workspace === key.workspace,
  );
  const exact = pages.find(({ relativePath }) => relativePath === key.relativePath);
  const page = exact ?? (await pageOfFile(pages, file));
  if (!page) {
    return { place: { ...key, keyPath: unusedKeyPath(spelled, pages) }, record: null };
  }
  const { relativePath, keyPath = exact ? spelled : relativePath, isOthers } = page;
  return { place: { ...key, relativePath, keyPath }, record: isOthers ? null : recordOf(page) };
}

async function pageOfFile(pages: PublishedPage[], file: string) {
  for (const page of pages) if ((await realPathOf(page)) === file) return page;
  return undefined;
}

/** A renamed page keeps its key, so a new file at its old path needs one that no path has. */
function unusedKeyPath(path: string, pages: PublishedPage[]): string {
  const used = new Set(pages.map(({ keyPath }) => keyPath));
  let unused = path;
  for (let next = 2; used.has(unused); next += 1) unused = `${path}//${next}`;
  return unused;
}

/** The path under which a page was published before any rename in the app. */
export const firstPath = ({ keyPath, relativePath }: PublishedPage): string =>
  keyPath?.replace(/\/\/\d+$/, "").normalize("NFC") ?? relativePath;

/** Null when nobody is signed in, or when that can't be read. */
const signedInMember = () =>
  Promise.try(() => getArtifactsPort()?.memberId?.() ?? null).catch(() => null);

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

/** By canonical path: what became of each file of a workspace. */
export async function publishedFieldsByPath(config: ServerConfig, workspace: string) {
  const pages = await warnOnFailure(READ_RECORDS, () => publishedPages(config));
  const byPath = new Map<string, { fields: PublishedFields; at: number }>();
  for (const page of pages ?? []) {
    if (page.workspace !== workspace || !isOwn(page)) continue;
    const real = await realPathOf(page);
    const isInside = real !== undefined && isInsideFolder(workspace, real);
    const path = isInside
      ? canonicalRelativePath(workspace, real)
      : page.relativePath.normalize("NFC");
    if (page.isLive || !byPath.has(path)) {
      byPath.set(path, { fields: publishedFieldsOf(page), at: page.updatedAt });
    }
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

const recordOf = ({ id, link, version, access, fingerprint }: PublishedPage): PublishedRecord => ({
  id,
  link,
  version,
  access,
  fingerprint,
});

const KNOWN_ACCESS = ["owner", "organization", "members"];

function publishedFieldsOf({ isLive, id, link, version, access }: PublishedPage): PublishedFields {
  if (!isLive) return { published: false };
  const known = KNOWN_ACCESS.includes(access) && { access };
  return { published: true, link, version, artifactId: id, ...known };
}

/** A final link is not followed: it is what was renamed. */
const realEntryPath = async (path: string) =>
  join(await eventualRealPath(dirname(path)), basename(path));

const realPathOf = ({ workspace, relativePath }: PublishedPage) =>
  realpath(join(workspace, relativePath)).catch(() => undefined);
