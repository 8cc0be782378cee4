// What the files of a release are called, and which of them this edition accepts.
import { type AppIdentityEntry, IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";

/** A feed's manifest, as the client reads it. */
export type FeedUpdate = {
  version: string;
  files: readonly { url: string; sha512?: string }[];
  path?: string;
  releaseDate?: string;
  releaseNotes?: unknown;
};

/** False for a version that this computer already has, or that a staged roll-out keeps from it. */
export type OfferedUpdate = FeedUpdate & { isOffered: boolean };

export function updaterManifestName(platform: NodeJS.Platform, arch?: string): string {
  if (platform === "darwin") return "latest-mac.yml";
  if (platform === "win32") return "latest.yml";
  return arch === "arm64" ? "latest-linux-arm64.yml" : "latest-linux.yml";
}

/** A sentence when the manifest names no file, a folder, an address or another edition's file. */
export function updateFilesProblem(
  update: { files?: unknown; path?: unknown } | undefined,
  identity: Pick<AppIdentityEntry, "artifactPrefix" | "displayName">,
): string | null {
  const entries: unknown[] = Array.isArray(update?.files) ? update.files : [];
  const names = entries.map((entry) => fieldsOf(entry).url);
  if (update?.path) names.push(update.path);
  if (names.length === 0) return "The update feed names no files.";

  const own = `${identity.artifactPrefix}-`;
  // The beta edition's prefix begins with the normal edition's.
  const others = Object.values(IDENTITIES)
    .filter(({ artifactPrefix }) => artifactPrefix.startsWith(own))
    .map(({ artifactPrefix }) => `${artifactPrefix}-`);
  const isOwn = (name: unknown) =>
    typeof name === "string" &&
    name.startsWith(own) &&
    /^[\w.-]+$/.test(name.slice(own.length)) &&
    !name.includes("..") &&
    !others.some((prefix) => name.startsWith(prefix));

  const at = names.findIndex((name) => !isOwn(name));
  if (at < 0) return null;
  const name = JSON.stringify(names[at]);
  return `The update feed names a file that is not ${identity.displayName}'s own: ${name}.`;
}
