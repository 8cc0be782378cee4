// Writes the engine's configuration file. The engine gets a path and not the content in its
// environment, since it reads the file again at every reload.
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { createJobQueue, type JobQueue } from "@ombrelay/foundation/async/job-queue";
import { makeAnew } from "@ombrelay/foundation/files/make-anew";
import { ensurePrivateFile, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { PROJECT_FOLDERS_FILE } from "@ombrelay/foundation/workspaces/project-folders-file";
import { projectFoldersDocument } from "../../core/added-folders/project-folders.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { onRuntimeOpencodeConfigWrite } from "../../core/state/engine-record.ts";
import { onWorkspaceListChange } from "../../core/workspaces/registry.ts";
import { buildHarnessRuntimeConfig, isHarnessBinary } from "./harness.ts";
import { buildOmbrelayRuntimeConfigObjectFromSnapshot, engineConfigText } from "./render.ts";
import { runtimeSnapshot } from "./snapshot.ts";
import { noteWrittenEngineConfig } from "./written-versions.ts";

export const ombrelayRuntimeConfigFilePath = ({
  configPath,
}: Pick<ServerConfig, "configPath">): string =>
  serverRoots({ configPath }).server.runtimeConfigFile;

/** Records which program the server will start as its engine. Call it before the first write. */
export function noteEngineBinary(config: ServerConfig, program: string | undefined): void {
  config.runsHarness = isHarnessBinary(program);
}

export const runsHarness = (config: ServerConfig): boolean => config.runsHarness === true;

/** What the engine would read now. */
export async function buildOmbrelayRuntimeConfigObject(config: ServerConfig) {
  const { record, options } = await runtimeSnapshot(config);
  return buildOmbrelayRuntimeConfigObjectFromSnapshot(record, options);
}

export const buildOmbrelayRuntimeConfig = async (config: ServerConfig): Promise<string> =>
  engineConfigText(await buildOmbrelayRuntimeConfigObject(config));

type Written = { path: string; changed: boolean };

type Writes = {
  jobs: JobQueue;
  /** The newest write, as long as it hasn't started. */
  waiting?: { config: ServerConfig; written: Promise<Written> };
};

const writesByPath = new Map<string, Writes>();

/** Writes the file if its content would change. It includes everything stored before the call. */
export function writeOmbrelayRuntimeConfigFile(config: ServerConfig): Promise<Written> {
  const path = ombrelayRuntimeConfigFilePath(config);
  const writes = writesByPath.get(path) ?? { jobs: createJobQueue() };
  writesByPath.set(path, writes);
  // A write that hasn't begun will read this change too, so a hundred changes take a few writes.
  if (writes.waiting?.config === config) return writes.waiting.written;

  const waiting = {
    config,
    written: writes.jobs.run(async () => {
      if (writes.waiting === waiting) writes.waiting = undefined;
      return { path, changed: await writeBoth(config, path) };
    }),
  };
  writes.waiting = waiting;
  return waiting.written;
}

async function writeBoth(config: ServerConfig, path: string): Promise<boolean> {
  const projects = projectFoldersDocument(config.workspaces);
  await writeIfChanged(join(dirname(path), PROJECT_FOLDERS_FILE), projects);
  const text = runsHarness(config)
    ? await buildHarnessRuntimeConfig(config)
    : await buildOmbrelayRuntimeConfig(config);
  noteWrittenEngineConfig(path, text);
  return writeIfChanged(path, text);
}

/**
 * Replaced whole and readable only by this user: the file holds tokens and the member's
 * environment.
 */
async function writeIfChanged(path: string, text: string): Promise<boolean> {
  const held = await readFile(path, "utf8").catch(() => undefined);
  if (held !== text) await makeAnew(path, () => replaceFileWhole(path, text));
  else await ensurePrivateFile(path);
  return held !== text;
}

/**
 * Rewrites the file after every change of the settings or the workspace list that it is rendered
 * from. Returns a function that stops this.
 */
export function keepOmbrelayRuntimeConfigFileFresh(): () => void {
  const rewrite = (config: ServerConfig) => {
    writeOmbrelayRuntimeConfigFile(config).catch((error: Error) => {
      console.warn(`[runtime-config] could not rewrite the engine's config: ${error.message}`);
    });
  };
  const stops = [onRuntimeOpencodeConfigWrite(rewrite), onWorkspaceListChange(rewrite)];
  return () => {
    for (const stop of stops) stop();
  };
}
