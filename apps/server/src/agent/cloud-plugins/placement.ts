// Where each part of a plugin goes: one folder for each kind, and in it one for each plugin.
import {
  FILE_PREFIX,
  hasDotSegment,
  segmentsOf,
} from "@ombrelay/foundation/database/install-record-paths";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { MAX_NAME } from "@ombrelay/skills/draft-rules";
import { isSkillMdName } from "@ombrelay/skills/names";
import type { CloudConfigObject, ObjectType } from "./resolved.ts";

export type FileObjectType = Exclude<ObjectType, "mcp">;

const KINDS: Record<FileObjectType, { folder: string; ending: string }> = {
  skill: { folder: "skills", ending: "/SKILL.md" },
  agent: { folder: "agents", ending: ".md" },
  command: { folder: "commands", ending: ".md" },
  hook: { folder: "hooks", ending: ".json" },
  tool: { folder: "tools", ending: ".ts" },
  context: { folder: "context", ending: ".md" },
  custom: { folder: "plugins", ending: ".txt" },
};

/** A kebab-case name. A title that gives none, or only "skill", takes the fallback's. */
export function slugifyConfigObjectName(title: string, fallback?: string): string {
  const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  const slug = words.join("-").slice(0, MAX_NAME).replace(/-$/, "") || "skill";
  return slug === "skill" && fallback ? slugifyConfigObjectName(fallback) : slug;
}

/** They keep apart two plugins of one name, such as the organisation's and a colleague's. */
export const pluginDigits = (id: string) => digestOf(id).slice(0, 8);

export function pluginNamespace(name: string, id: string): string {
  const slug = slugifyConfigObjectName(name, id).replace(/-plugin$/, "");
  return `${slug}-${pluginDigits(id)}-plugin`;
}

const recordPath = (kind: FileObjectType, namespace: string, rest: string) =>
  `${FILE_PREFIX}${KINDS[kind].folder}/${namespace}/${rest}`;

/** The segments after the kind's folder and the namespace; none when the path has no such folder. */
function segmentsBelow(kind: FileObjectType, segments: string[], namespace: string): string[] {
  const at = segments.indexOf(KINDS[kind].folder, segments.indexOf(".opencode") + 1);
  const rest = at < 0 ? [] : segments.slice(at + 1);
  return rest[0] === namespace ? rest.slice(1) : rest;
}

/** The part of the object's source path that its installed path keeps; none for an unsafe path. */
function keptSegments(kind: FileObjectType, sourcePath: string | null, namespace: string) {
  const segments = segmentsOf(sourcePath ?? "");
  const isUnusable = kind === "custom" || hasDotSegment(segments) || sourcePath?.includes("\\");
  // A context file's path goes into the engine's configuration, where "{env:…}" and "{file:…}" are
  // resolved. With them a plugin could point the model at any file.
  const holdsReference = kind === "context" && sourcePath?.includes("{");
  return isUnusable || holdsReference ? [] : segmentsBelow(kind, segments, namespace);
}

const isSkillMd = (segment = "") => segment.toLowerCase() === "skill.md";

/** The record path of an object. `title` names it when its source path doesn't. */
export function getPluginObjectInstallPath(
  { id, currentRelativePath }: CloudConfigObject,
  { kind, title, namespace }: { kind: FileObjectType; title: string; namespace: string },
): string {
  const kept = keptSegments(kind, currentRelativePath, namespace);
  const named = (name: string) => recordPath(kind, namespace, name + KINDS[kind].ending);
  if (kept.length === 0) return named(slugifyConfigObjectName(title, id));
  if (kind !== "skill") return recordPath(kind, namespace, kept.join("/"));
  // One in another skill's folder stays there, with its files.
  return named((isSkillMd(kept.at(-1)) ? kept.slice(0, -1) : kept).join("/") || namespace);
}

/**
 * Names the plugin's skills by their record paths. Each is called like its folder, unless others' are
 * called the same, such as "web" in "sdk" and in "api": then the folders above are in its name, too.
 */
export function skillNamesOf(objects: readonly CloudConfigObject[], namespace: string) {
  const names = objects
    .map(({ currentRelativePath }) => keptSegments("skill", currentRelativePath, namespace))
    .flatMap((kept) => (isSkillMd(kept.at(-1)) ? (kept.at(-2) ?? []) : []));
  const shared = new Set(names.filter((name, at) => names.indexOf(name) !== at));
  return (path: string): string => {
    const folders = path.split("/").slice(3, -1);
    const name = folders.at(-1)!;
    return shared.has(name) ? folders.join("-") : name;
  };
}

export type SkillPlacement =
  | { as: "skill" }
  /** A file beside a SKILL.md, such as a script. */
  | { as: "file"; path: string }
  | { as: "unsafe"; why: string };

export function placeCloudSkillObject(
  sourcePath: string | null,
  namespace: string,
): SkillPlacement {
  const path = sourcePath?.trim() ?? "";
  const segments = segmentsOf(path);
  const last = segments.at(-1);
  if (last === undefined || isSkillMd(last)) return { as: "skill" };
  if (isSkillMdName(last)) {
    return { as: "unsafe", why: "its name would be read as a second SKILL.md." };
  }
  const rest = segmentsBelow("skill", segments, namespace);
  if (rest.length < 2 && !/^readme\.md$/i.test(rest[0] ?? "")) return { as: "skill" };
  if (/^\/|^[a-z]:|\\/i.test(path) || hasDotSegment(segments)) {
    return { as: "unsafe", why: "its path leaves the skill's directory." };
  }
  return { as: "file", path: recordPath("skill", namespace, rest.join("/")) };
}
