// The Skills list of a workspace, as its engine tells it.
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { readClashInputs } from "./clash-inputs.ts";
import { askForSkillsReload, noticeSkillsFolderChange } from "./folder-watch.ts";
import { skillsLeftOutChanged } from "./names.ts";
import { listEngineSkills } from "./offered.ts";

/** Also asks for a reload when the skills have changed since the engine's copies were made. */
export async function listWorkspaceSkills(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  reloadEvents: ReloadEventStore,
) {
  const roots = serverRoots({ configPath: config.configPath });
  const listed = await listEngineSkills({
    config,
    roots,
    clash: readClashInputs(config, roots),
    engine: createWorkspaceOpencodeClient(config, workspace),
  });
  if (!listed) return { items: [], engine: true, engineReady: false };
  if (skillsLeftOutChanged(roots.engine.configRoot, listed.leftOut)) {
    askForSkillsReload(config, reloadEvents);
  }
  await noticeSkillsFolderChange(config, reloadEvents);
  return { items: listed.items, engine: true };
}
