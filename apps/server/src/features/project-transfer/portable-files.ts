// The files of an import: agents and plugins of the engine, named as they would lie in a project.
import { join } from "node:path";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { ApiError } from "../../core/http/errors.ts";

const PROJECT_FOLDER = ".opencode/";
const TOOLS = `${PROJECT_FOLDER}tools/`;
const ALLOWED = [`${PROJECT_FOLDER}agents/`, `${PROJECT_FOLDER}plugins/`, TOOLS];
/** What systems and package managers leave behind. */
const LITTER = [".DS_Store", "Thumbs.db", "node_modules"];
const SECRETS = /^\.env(?:\..+)?$/is;

export type PlannedPortableFile = { path: string; content: string; absolutePath: string };

const refusal = (message: string, code = "invalid_portable_file_path") =>
  new ApiError(400, code, message);

/** Each file with the path where the engine reads it. One invalid file fails the whole import. */
export function planPortableFiles(files: unknown): PlannedPortableFile[] {
  return (Array.isArray(files) ? files : []).map((file) => {
    if (!isRecord(file)) {
      const message = "Portable files must be objects with path and content";
      throw refusal(message, "invalid_portable_file");
    }
    const path = normalizedPath(file["path"]);
    if (!isAllowedPortableFilePath(path)) {
      throw refusal(`Portable file path is not allowed: ${path}`);
    }
    if (path.startsWith(TOOLS)) {
      const fault = "Brivane Plenvo does not load a tools folder, so this file cannot be imported";
      throw refusal(`${fault}: ${path}`, "portable_file_unsupported");
    }
    const absolutePath = join(serverRoots().agent.plugins, path.slice(PROJECT_FOLDER.length));
    return { path, content: String(file["content"] ?? ""), absolutePath };
  });
}

/** Throws for a path that names no file. */
export function isAllowedPortableFilePath(given: unknown): boolean {
  const path = normalizedPath(given);
  if (!ALLOWED.some((folder) => path.startsWith(folder))) return false;
  return !path.split("/").some((name) => LITTER.includes(name) || SECRETS.test(name));
}

function normalizedPath(given: unknown): string {
  const path = String(given ?? "")
    .replace(/[\\/]+/g, "/")
    .replace(/^\.\//, "")
    .replace(/^\//, "")
    .trim();
  if (!path) throw refusal("Portable file path is required");
  if (path.includes("\0")) {
    throw refusal(`Portable file path contains an invalid byte: ${path}`);
  }
  if (path.split("/").some((name) => ["", ".", ".."].includes(name))) {
    throw refusal(`Portable file path is invalid: ${path}`);
  }
  return path;
}
