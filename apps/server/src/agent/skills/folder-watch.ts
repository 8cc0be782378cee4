// Notices skills that the member adds by hand. The engine reads copies of them, so each change
// needs a reload. A file watcher can miss changes, so the folder is also compared whenever a window
// lists skills, and before each message.
import { lstat, mkdirSync, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import { join, sep } from "node:path";
import { promisify } from "node:util";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { HISTORY_FOLDER } from "@ombrelay/skills/skill-folders";
import { emitToEveryProject, type ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { identityOf } from "./folder-identity.ts";
import { contentSkillFolders } from "./walks.ts";

/** How long the folder must be quiet before a burst of changes, such as a copy, counts as over. */
const SETTLE_MS = 1000;
/** How long a failed rebuild isn't requested again, as long as the folder doesn't change. */
const FAILED_RETRY_MS = 60_000;

type ReloadEvents = Pick<ReloadEventStore, "recordDebounced">;
type Config = Pick<ServerConfig, "configPath" | "workspaces">;

/** By engine configuration folder: the skills folder's state as the last finished rebuild found it. */
const builtStates = new Map<string, string>();
/** By engine configuration folder: the skills folder's state when the last rebuild began. */
const attempts = new Map<string, { state: string; startedAt: number }>();

export function recordSkillsFolderAttempt(engineFolder: string, state: string): void {
  attempts.set(engineFolder, { state, startedAt: steadyNow() });
}

/** `state` is the one the rebuild began from: a change made meanwhile must still show. */
export function recordSkillsFolderBuilt(engineFolder: string, state: string): void {
  builtStates.set(engineFolder, state);
}

/** For thousands of files, this takes half the time of `fs/promises`. */
const look = promisify(lstat);

/**
 * Fingerprints a folder by its entries' sizes, times and permissions, without reading files or
 * following links. A file that was closed to the member is copied once they have opened it.
 */
export async function folderState(folder: string): Promise<string> {
  const lines: string[] = [];
  const files: string[] = [];
  for (let folders = [""]; folders.length > 0; ) {
    const found = await mapBounded(folders, async (parent) => {
      const entries = await readdir(join(folder, parent), { withFileTypes: true }).catch(() => []);
      return entries
        .filter(({ name }) => name !== HISTORY_FOLDER)
        .map((entry) => ({ path: parent + entry.name, isFolder: entry.isDirectory() }));
    });
    folders = [];
    for (const { path, isFolder } of found.flat()) {
      if (isFolder) folders.push(path + sep);
      else files.push(path);
    }
    for (const path of folders) lines.push(path);
  }
  const described = await mapBounded(files, async (path) => {
    const found = await look(join(folder, path)).catch(() => undefined);
    if (!found) return `${path} ?`;
    const { size, mtimeMs, mode, uid } = found;
    return `${path} ${size} ${mtimeMs} ${mode} ${uid}`;
  });
  return lines.concat(described).sort().join("\n");
}

const placesOf = ({ configPath }: Pick<Config, "configPath">) => {
  const { engine, content } = serverRoots({ configPath });
  return { engineFolder: engine.configRoot, skills: content.skills };
};

/**
 * Fingerprints all that the engine's copies of the member's skills are made from, linked folders
 * included.
 */
export async function skillSourcesState(config: Pick<Config, "configPath">): Promise<string> {
  const { folders } = await contentSkillFolders(serverRoots(config));
  return JSON.stringify(await mapBounded(folders, ({ source }) => folderState(source)));
}

/** Asks for a reload when the skills folder has changed since the engine's copies were made. */
export async function noticeSkillsFolderChange(
  config: Config,
  reloadEvents: ReloadEvents,
): Promise<void> {
  const { engineFolder, skills } = placesOf(config);
  if (!builtStates.has(engineFolder)) return;
  watchSkillsFolder(config, reloadEvents);
  const state = await folderState(skills);
  if (state === builtStates.get(engineFolder)) return;
  // A rebuild for this state is still running, or it failed and would fail again.
  const attempt = attempts.get(engineFolder);
  const isAsked = attempt?.state === state && steadyNow() - attempt.startedAt < FAILED_RETRY_MS;
  if (!isAsked) askForSkillsReload(config, reloadEvents);
}

export function askForSkillsReload(
  config: Pick<Config, "workspaces">,
  reloadEvents: ReloadEvents,
): void {
  emitToEveryProject({ config, reloadEvents }, "skills", { type: "skill", action: "updated" });
}

/**
 * On Linux the runtime's recursive watch follows links, and the whole app would stand still while a linked
 * drive is silent. It also throws where nobody can catch it when a closed folder appears. Only skills that
 * are added, removed or replaced are heard of there.
 */
const IS_DEEP = process.platform !== "linux";

type Watch = { identity: string | undefined; end(): void };
/** By engine configuration folder. */
const watches = new Map<string, Watch>();

/**
 * Watches the skills folder of a server that builds an engine's folder from it. Does nothing when
 * it is already watched. A watch that can't start is retried at the next comparison.
 */
export function watchSkillsFolder(
  config: Config,
  reloadEvents: ReloadEvents,
  { settleMs = SETTLE_MS } = {},
): void {
  const { engineFolder, skills } = placesOf(config);
  if (!builtStates.has(engineFolder)) return;
  try {
    // A new computer has no skills folder until its first skill.
    mkdirSync(skills, { recursive: true });
    const identity = identityOf(skills);
    const running = watches.get(engineFolder);
    if (running?.identity === identity) return;
    running?.end();

    let settle: NodeJS.Timeout | undefined;
    const watcher = watch(skills, { recursive: IS_DEEP, persistent: false }, () => {
      clearTimeout(settle);
      settle = setTimeout(() => {
        // Linux doesn't say that the watched folder itself is gone.
        if (identityOf(skills) === identity) void noticeSkillsFolderChange(config, reloadEvents);
        else end();
      }, settleMs).unref();
    });
    function end() {
      clearTimeout(settle);
      watcher.close();
      watches.delete(engineFolder);
    }
    watcher.on("error", end);
    watches.set(engineFolder, { identity, end });
  } catch {
    // No recursive watching here, or no folder. Until a watch starts, only comparisons notice
    // changes.
  }
}

export function unwatchSkillsFolder(config: Config): void {
  watches.get(placesOf(config).engineFolder)?.end();
}
