// What may be published, judged by names alone. The publish tool applies these rules before it asks
// the member; the routes apply them again, and then check the real paths.
import { relative, resolve, sep } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { isInsideFolder } from "../real-paths/real-paths.ts";

export type PublishTarget = {
  absolute: string;
  /** The granted folder that it lies in. */
  root: string;
  /** Below the root, separated by "/"; empty for the root itself. */
  relative: string;
};

type Refused = {
  ok: false;
  code: "invalid_path" | "outside_workspace" | "not_html";
  message: string;
};

export type TargetResult = { ok: true; target: PublishTarget } | Refused;

type Named = { path: string; directory: string };
type Asked = Named & { roots: readonly string[] };

/** The absolute, normalised path; empty when the path is blank or holds a NUL character. */
export function absolutePublishPath({ path, directory }: Named): string {
  const trimmed = path.trim();
  return !trimmed || trimmed.includes("\0") ? "" : resolve(directory, trimmed);
}

export const isPageName = (path: string): boolean => /\.(html|jsx)$/i.test(path);

export function resolvePublishTarget(asked: Asked): TargetResult {
  const placed = place(asked, "file");
  if (!placed.ok || isPageName(placed.target.absolute)) return placed;
  return refuse("not_html", "Publish an .html or .jsx file, or a folder with an index.html.");
}

/** A granted folder may be published whole. The caller finds out whether the path is a folder. */
export const resolvePublishFolder = (asked: Asked): TargetResult => place(asked, "folder");

function place(asked: Asked, kind: "file" | "folder"): TargetResult {
  if (!asked.path.trim()) {
    const wanted = kind === "file" ? ".html file" : "folder";
    return refuse("invalid_path", `Give the path of the ${wanted} to publish.`);
  }
  const absolute = absolutePublishPath(asked);
  if (!absolute) return refuse("invalid_path", "The path is not valid.");
  const holds = kind === "file" ? isInsideFolder : isOrLiesIn;
  // The deepest root wins: a workspace inside another keys its files by its own folder.
  const [root] = asked.roots
    .map((folder) => resolve(folder))
    .filter((folder) => holds(folder, absolute))
    .sort((a, b) => b.length - a.length);
  if (root === undefined) {
    const advice = "Move or copy it into the workspace folder first.";
    return refuse("outside_workspace", `${onlyInsideWorkspace(kind)} ${advice}`);
  }
  return { ok: true, target: { absolute, root, relative: pathBelow(root, absolute) } };
}

const refuse = (code: Refused["code"], message: string): Refused => ({ ok: false, code, message });

export const onlyInsideWorkspace = (kind: "file" | "folder") =>
  `Only a ${kind} inside the workspace can be published.`;

/** The path from the root, separated by "/" on every system. */
export const pathBelow = (root: string, path: string): string =>
  relative(root, path).replaceAll(sep, "/");

/** Whether the value is an id in the cloud's own form, a UUID. */
export const isArtifactId = (value: string): boolean =>
  /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(value.trim());
