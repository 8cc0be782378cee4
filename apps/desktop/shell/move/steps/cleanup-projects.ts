// What earlier versions wrote into the member's project folders.
import { readFile, realpath, rmdir, unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { OMBRELAY_APP_CONFIG_KEYS } from "@ombrelay/foundation/database/app-config-keys";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { isRegularFile } from "../staging.ts";
import type { MoveStepContext } from "../step.ts";
import { installedFilesIn, isGlobalObject, pluginPathParts } from "./install-record.ts";
import { openOldRuntimeDatabase } from "./rows.ts";

/** Every key that the app ever wrote into a project's "ombrelay.json". */
const OMBRELAY_JSON_KEYS = [
  "version",
  "workspace",
  "reload",
  "blueprint",
  ...OMBRELAY_APP_CONFIG_KEYS,
];

export async function cleanStubs(context: MoveStepContext, project: string): Promise<void> {
  const engineStub = join(project, "opencode.jsonc");
  if (await isRegularFile(engineStub)) {
    const { $schema, ...others } = readJsonObject(engineStub) ?? {};
    if (typeof $schema === "string" && Object.keys(others).length === 0) {
      await removeAndPrune(context, engineStub, project);
    } else {
      context.skipped(engineStub, "holds more than the $schema line (or is not plain JSON), kept");
    }
  }

  const appStub = join(project, ".opencode", "ombrelay.json");
  if (await isRegularFile(appStub)) {
    const stub = readJsonObject(appStub) ?? {};
    if (stub.version === 1 && Object.keys(stub).every((key) => OMBRELAY_JSON_KEYS.includes(key))) {
      await removeAndPrune(context, appStub, project);
    } else {
      context.skipped(appStub, "not in the shape Plenvo wrote, kept");
    }
  }
}

/** A plugin file goes only when the agent area holds the same bytes. */
export async function cleanPluginFiles(context: MoveStepContext, projects: string[]) {
  const seen = new Set<string>();
  // Without a readable record, no file is known to be the app's.
  for (const listed of await installedPluginFiles(context).catch(() => [])) {
    const parts = pluginPathParts(listed);
    if (!parts || seen.has(parts.join("/"))) continue;
    seen.add(parts.join("/"));
    if (isGlobalObject(listed)) {
      const reason = "a plugin file in the member's own OpenCode folder, not in a project, kept";
      context.skipped(listed.path, reason);
      continue;
    }
    const copy = join(context.roots.agent.plugins, ...parts);
    const bytes = await readFile(copy).catch(() => undefined);
    for (const project of projects) {
      const file = join(project, ".opencode", ...parts);
      if (!(await isRegularFile(file))) continue;
      // Through a linked folder, the file could be that very copy.
      if (!bytes || (await realpath(file)) === (await realpath(copy))) {
        context.skipped(file, "no copy of it in Plenvo's own folders to compare with, kept");
      } else if (bytes.equals(await readFile(file))) await removeAndPrune(context, file, project);
      else context.skipped(file, "changed since Plenvo wrote it, kept");
    }
  }
}

async function installedPluginFiles(context: MoveStepContext) {
  const database = await openOldRuntimeDatabase(context);
  try {
    return installedFilesIn(database);
  } finally {
    database.close();
  }
}

/** Removes the file, and the folders between it and the project that are empty then. */
async function removeAndPrune({ removed }: MoveStepContext, file: string, project: string) {
  await unlink(file);
  removed(file);
  const top = dirname(join(project, ".opencode"));
  for (let folder = dirname(file); folder !== top; folder = dirname(folder)) {
    try {
      await rmdir(folder);
    } catch {
      return; // it holds something else
    }
    removed(folder);
  }
}
