// Turns the links and paths that the window found in a chat into items it can preview.
import { isAbsolute, posix, relative } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { isInsideFolder, resolveRealChildPath } from "../../core/real-paths/real-paths.ts";
import { entryKindOf } from "./file-state.ts";
import { artifactPreviewForPath, contentTypeForPath } from "./file-types.ts";
import { pathNamedIn } from "./relative-path.ts";

/**
 * Resolves a client's loose list of targets without failing on a bad entry. Each of the first 80
 * goes through `itemFor`, which hands it to `linkItem` or `fileItem` and gives undefined for what
 * leads nowhere; later ones are dropped. `resolveTargets` then merges the items by id.
 */
const MAX_TARGETS = 80;
/**
 * `URL` gives the scheme in lower case and with its colon, so the entries are written that way.
 */
const LINK_SCHEMES = ["http:", "https:", "ws:", "wss:"];

/** Skips what can't be resolved. Of two targets with one id, the more confident one is kept. */
export async function resolveTargets(root: string, targets: unknown) {
  const taken = Array.isArray(targets) ? targets.slice(0, MAX_TARGETS) : [];
  const items = new Map<string, { confidence: number }>();
  for (const item of await mapBounded(taken, (target) => itemFor(root, fieldsOf(target)))) {
    if (!item) continue;
    const earlier = items.get(item.id);
    // On a tie the later item wins. It still takes the earlier one's place in the result, since a
    // Map keeps a key where it was first set.
    if (!earlier || item.confidence >= earlier.confidence) items.set(item.id, item);
  }
  return [...items.values()];
}

async function itemFor(root: string, target: Record<string, unknown>) {
  // Trimmed for the test only: blanks around a path may belong to a file's name, which
  // `pathNamedIn` settles.
  const value = textOf(target["value"]);
  if (!value?.trim()) return undefined;
  const item =
    target["kind"] === "url" ? linkItem(value, target["name"]) : await fileItem(root, value);
  // Anything but a finite number counts as 0, even "0.9" as text, so the comparison in
  // `resolveTargets` never meets NaN.
  const confidence = Number.isFinite(target["confidence"]) ? Number(target["confidence"]) : 0;
  return item && { ...item, confidence, reason: textOf(target["reason"]) ?? "server" };
}

function linkItem(address: string, name: unknown) {
  const url = URL.parse(address);
  if (!url || !LINK_SCHEMES.includes(url.protocol)) return undefined;
  // The normalised address makes the id, so spellings that differ only in the case of the host
  // become one item.
  const value = url.href;
  const shown = { name: nonBlank(name) ?? value, preview: "browser" };
  return { id: `url:${value}`, kind: "url", value, ...shown, exists: true };
}

async function fileItem(root: string, named: string) {
  const value = await pathInWorkspace(root, named);
  if (!value) return undefined;
  // A link that leads out of the workspace counts as nothing there.
  const entry = await resolveRealChildPath(root, value)
    .then(entryAt)
    .catch(() => undefined);
  // The id ignores case, so "Plan.md" and "plan.md" merge, while `value` keeps its spelling. A
  // folder has `exists` false but still carries its `fileKind`.
  return {
    id: `file:${value.toLowerCase()}`,
    kind: "file",
    value,
    name: posix.basename(value),
    preview: artifactPreviewForPath(value),
    contentType: contentTypeForPath(value),
    exists: entry?.isFile() === true,
    ...(entry && { fileKind: entryKindOf(entry), size: entry.size, updatedAt: entry.mtimeMs }),
  };
}

async function pathInWorkspace(root: string, named: string): Promise<string | undefined> {
  // The trimmed form serves absolute paths only; a relative one goes on as given, with its blanks.
  const full = named.trimStart();
  if (!isAbsolute(full)) return pathNamedIn(root, named).catch(() => undefined);
  if (!isInsideFolder(root, full)) return undefined;
  // With the root "/w", "/w/a/b.md" becomes "a/b.md". The root itself becomes an empty path, which
  // `pathNamedIn` refuses, so it gives no item.
  return pathNamedIn(root, relative(root, full)).catch(() => undefined);
}
