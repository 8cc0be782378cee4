// The Skills list of a workspace, as its engine tells it.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { readClashInputs } from "./clash-inputs.ts";
import { askForSkillsReload, noticeSkillsFolderChange } from "./folder-watch.ts";
import { skillsLeftOutChanged } from "./names.ts";
import { listEngineSkills } from "./offered.ts";

/** After that, what the engine has so far is better than no list. */
const LONGEST_RELOAD_WAIT_MS = 10_000;
/** A save must get through also while the engine hangs. */
const LONGEST_ENGINE_WAIT_MS = 2000;

type Needs = {
  config: ServerConfig;
  /** Resolves to whether the engine goes on with older settings, since a chat is at work. */
  reloads: { reloadBeforeWork(workspace: WorkspaceInfo): Promise<boolean> };
};

/**
 * What the agent has at its next message in the workspace. When that will be something else than the
 * engine's copies were made for, it also asks for a reload.
 */
export async function listWorkspaceSkills(
  { config, reloads }: Needs,
  workspace: WorkspaceInfo,
  reloadEvents: ReloadEventStore,
) {
  await noticeSkillsFolderChange(config, reloadEvents);
  const reading = reloads.reloadBeforeWork(workspace);
  const isBehind = await firstOf(reading, { ms: LONGEST_RELOAD_WAIT_MS });
  const listed = await listSkillsAsLoaded(config, workspace, isBehind);
  if (!listed) return { items: [], engine: true, engineReady: false };
  const { engine } = serverRoots({ configPath: config.configPath });
  if (skillsLeftOutChanged(engine.configRoot, listed.leftOut)) {
    askForSkillsReload(config, reloadEvents);
  }
  return { items: listed.items, engine: true };
}

/** The list without a reload before it; null when the engine doesn't respond. */
function listSkillsAsLoaded(config: ServerConfig, workspace: WorkspaceInfo, isBehind = false) {
  const roots = serverRoots({ configPath: config.configPath });
  return listEngineSkills({
    config,
    roots,
    isBehind,
    clash: readClashInputs(config, roots),
    engine: createWorkspaceOpencodeClient(config, workspace),
  });
}

/** The file of the member's own skill that the list shows under the name, if the engine says so soon. */
export async function ownSkillShownAs(
  name: string,
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<string | undefined> {
  const listed = await firstOf(listSkillsAsLoaded(config, workspace), {
    ms: LONGEST_ENGINE_WAIT_MS,
  });
  return listed?.items.find(
    (row) => row.group === "yours" && row.name === name && row.notUsed?.reason !== "link",
  )?.path;
}
