// Finds a plugin and its parts among the files of a repository.

import { posix } from "node:path";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { ApiError } from "../../../core/http/errors.ts";
import { definedServers, noServerFound, readPluginServers } from "../mcp-servers.ts";
import { sortedUnique, trimmedTexts } from "../stored-values.ts";
import type { Repository } from "./repository.ts";

export const MANIFEST = ".claude-plugin/plugin.json";
export const MCP_FILE = ".mcp.json";
/** Where a plugin's hooks usually are, without a word in the manifest. */
export const HOOKS_FILE = "hooks/hooks.json";

/** `root` is empty for the top of the repository, else a folder with its final slash. */
export type PluginFolder = { repository: Repository; root: string };

export function locatePluginRoot({ files, dir }: Repository): string {
  const notFound = (where: string) =>
    new ApiError(404, "plugin_manifest_not_found", `No ${MANIFEST} found ${where}`);
  if (dir) {
    if (files.has(`${dir}/${MANIFEST}`)) return `${dir}/`;
    throw notFound(`under ${dir}/`);
  }
  const depthOf = (root: string) => root.split("/").length;
  const roots = [...files.keys()]
    .filter((path) => path === MANIFEST || path.endsWith(`/${MANIFEST}`))
    .map((path) => path.slice(0, -MANIFEST.length))
    .sort((a, b) => depthOf(a) - depthOf(b) || a.localeCompare(b));
  const [first] = roots;
  if (first === undefined) throw notFound("in this repository");
  const shallowest = roots.filter((root) => depthOf(root) === depthOf(first));
  if (shallowest.length === 1) return first;
  const folders = shallowest.map((root) => root.slice(0, -1)).join(", ");
  const message = `Multiple plugins found (${folders}). Add the plugin directory to the URL, e.g. /tree/main/<dir>.`;
  throw new ApiError(400, "plugin_ambiguous", message);
}

const readPathList = (value: unknown) => trimmedTexts(Array.isArray(value) ? value : [value]);

/** The declared paths within the repository. One that leaves the plugin's folder is dropped. */
const inRoot = (root: string, paths: string[]) =>
  paths
    .map((path) => path.replace(/^(?:\.\/)?\/*/, ""))
    .filter((path) => !path.split("/").includes(".."))
    .map((path) => root + path);

/** The files in the folders, at any depth. Looks at each file once, since both can be thousands. */
function filesBelow({ files }: Repository, folders: readonly string[]): string[] {
  const wanted = new Set(folders.map((folder) => folder.replace(/\/*$/, "")));
  const isBelow = (path: string): boolean => {
    const folder = path.slice(0, Math.max(path.lastIndexOf("/"), 0));
    return wanted.has(folder) || (folder !== "" && isBelow(folder));
  };
  return [...files.keys()].filter(isBelow);
}

/** The command or agent files: those declared, else those in the usual folder. */
export function collectMarkdown(
  { repository, root }: PluginFolder,
  declared: unknown,
  usual: string,
): string[] {
  const paths = readPathList(declared);
  const places = inRoot(root, paths.length > 0 ? paths : [usual]);
  const named = places.filter((path) => repository.files.has(path));
  const found = [...named, ...filesBelow(repository, places)];
  return sortedUnique(found.filter((path) => path.endsWith(".md")));
}

export function collectSkills({ repository, root }: PluginFolder, declared: unknown) {
  const folders = inRoot(root, readPathList(declared));
  const below = filesBelow(repository, folders.length > 0 ? folders : [`${root}skills`]).sort();
  const paths = below.filter((path) => path.endsWith("/SKILL.md"));
  // In sorted order, a folder's files are neighbours.
  const withExtras = below.flatMap((path, at) => {
    if (!path.endsWith("/SKILL.md")) return [];
    const folder = posix.dirname(path);
    const hasExtras = [at - 1, at + 1].some((next) => below[next]?.startsWith(`${folder}/`));
    return hasExtras ? [posix.basename(folder)] : [];
  });
  const warning = `Some skills bundle extra files beyond SKILL.md (${withExtras.join(", ")}). Only SKILL.md is installed for now.`;
  return { paths, warnings: withExtras.length > 0 ? [warning] : [] };
}

/** The servers that the manifest defines, then those of ".mcp.json", which win. */
export async function collectMcpServers(
  { repository, root }: PluginFolder,
  { declared, pluginName }: { declared: unknown; pluginName: string },
) {
  const documents = [declared];
  const warnings: string[] = [];
  const named = typeof declared === "string" ? readPathList(declared) : [];
  for (const path of new Set(inRoot(root, [...named, MCP_FILE]))) {
    if (!repository.files.has(path)) continue;
    const document = jsonIn(await repository.read(path));
    if (document !== undefined) documents.push(document);
    else warnings.push(`${path} is not valid JSON; its MCP servers were skipped.`);
  }
  const defined = new Map(documents.flatMap((one) => [...definedServers(one, pluginName)]));
  const read = await readPluginServers(defined);
  warnings.push(...read.warnings, ...read.unreachable.map(noServerFound));
  return {
    servers: read.servers,
    payload: Object.fromEntries([...defined].filter(([name]) => read.servers.has(name))),
    warnings,
  };
}
