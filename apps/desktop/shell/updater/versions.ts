// The order of versions. It is more lenient than semver: "1.2" equals "v1.2.0".

const DIGITS = /^\d+$/;

const bare = (version: string) => version.trim().replace(/^v/i, "");

function parseComparableVersion(value: unknown) {
  if (typeof value !== "string") return null;
  const [core] = bare(value).split("+");
  if (!core) return null;
  const [releaseText = "", prereleaseText = ""] = core.split("-");
  const release = releaseText.split(".").map(Number);
  if (!release.every(Number.isInteger)) return null;
  const prerelease = prereleaseText.split(".").map((identifier) => identifier.trim());
  return { release, prerelease: prerelease.filter(Boolean) };
}

function comparePrereleaseIdentifiers(left: string[], right: string[]): number {
  // A release ranks above its prereleases.
  if (left.length === 0 || right.length === 0) return Math.sign(right.length - left.length);
  for (const [at, own] of left.entries()) {
    const other = right[at];
    if (other === undefined) break;
    const order = compareIdentifiers(own, other);
    if (order !== 0) return Math.sign(order);
  }
  return Math.sign(left.length - right.length);
}

function compareIdentifiers(left: string, right: string): number {
  if (DIGITS.test(left)) return DIGITS.test(right) ? Number(left) - Number(right) : -1;
  return DIGITS.test(right) ? 1 : left.localeCompare(right);
}

/** -1, 0 or 1; null when either side is no version. */
export function compareVersions(left: unknown, right: unknown): number | null {
  const [own, other] = [parseComparableVersion(left), parseComparableVersion(right)];
  if (!own || !other) return null;
  for (let at = 0; at < Math.max(own.release.length, other.release.length); at++) {
    const difference = (own.release[at] ?? 0) - (other.release[at] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return comparePrereleaseIdentifiers(own.prerelease, other.prerelease);
}

/** Of two texts that can't be compared, any other one counts as newer. */
export function isVersionNewer(candidate: string, current: string): boolean {
  const order = compareVersions(candidate, current);
  return order === null ? candidate !== current : order === 1;
}

/** Whether a step from `current` to `candidate` leaves the prereleases, whichever is higher. */
export const leavesPrerelease = (candidate: string, current: string): boolean =>
  parseComparableVersion(candidate)?.prerelease.length === 0 &&
  Boolean(parseComparableVersion(current)?.prerelease.length);

export function normalizeStableTargetVersion(value: unknown): string | null {
  const version = typeof value === "string" ? bare(value) : "";
  return /^\d+\.\d+\.\d+$/.test(version) ? version : null;
}
