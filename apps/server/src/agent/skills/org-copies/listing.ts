// What the rail says about an organisation skill's folder, and where a copy of it lies:
// the root, a folder for the skill, and in it a folder for each version.
import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { ORG_SKILL_MANIFEST } from "@ombrelay/skills/names";
import * as z from "zod";

export const DIGEST = /^[0-9a-f]{64}$/;

export const manifestSchema = z.object({
  organization: z.string().min(1),
  plugin: z.string().min(1),
  skill: z.string().min(1),
  digest: z.string().regex(DIGEST),
});

const fileSchema = z.object({
  path: z.string(),
  size: z.number().int().min(0),
  sha256: z.string().regex(DIGEST),
});

export const listingSchema = manifestSchema.extend({ files: z.array(fileSchema).min(1) });

export type ListedFile = z.infer<typeof fileSchema>;
export type OrgSkillListing = z.infer<typeof listingSchema>;

/** `namedAt` is when the rail last named this copy. */
export type Manifest = z.infer<typeof manifestSchema> & { namedAt: number };

export function orgSkillCopyFolder(root: string, listing: OrgSkillListing): string {
  const { organization, plugin, skill, digest } = listing;
  const skillKey = digestOf(JSON.stringify([organization, plugin, skill])).slice(0, 16);
  return join(root, skillKey, digest.slice(0, 16));
}

/** The rail computes the same digest. */
export function skillFolderDigest(files: readonly Omit<ListedFile, "size">[]): string {
  const hash = createHash("sha256");
  const sorted = files.toSorted((a, b) => Buffer.compare(Buffer.from(a.path), Buffer.from(b.path)));
  for (const text of sorted.flatMap(({ path, sha256 }) => [path, sha256])) {
    hash.update(`${Buffer.byteLength(text)}:${text}`);
  }
  return hash.digest("hex");
}

export const isSafeSkillPath = (path: string): boolean =>
  path !== ORG_SKILL_MANIFEST &&
  !/[\\\0]/.test(path) &&
  path.split("/").every((segment) => !["", ".", ".."].includes(segment));

/** Undefined when the copy has no manifest that can be read. */
export async function readManifest(copy: string): Promise<Manifest | undefined> {
  const path = join(copy, ORG_SKILL_MANIFEST);
  try {
    const [text, { mtimeMs }] = await Promise.all([readFile(path, "utf8"), stat(path)]);
    return { ...manifestSchema.parse(JSON.parse(text)), namedAt: mtimeMs };
  } catch {
    return undefined;
  }
}
