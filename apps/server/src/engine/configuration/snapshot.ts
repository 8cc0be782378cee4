import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import { localMcpEnvironment } from "../../agent/environment/engine-environment.ts";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import {
  readStoredLocale,
  readStoredMcpToolSettings,
  readStoredModelLock,
  readStoredOrgControls,
} from "../../core/state/app-rows.ts";
import { readRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { withoutUnvouchedRail } from "../../core/state/rail-origin.ts";
import { artifactsOffered } from "./offered-artifacts.ts";
import {
  claudeFolderDenials,
  plenvoFolderPermissions,
  workspaceFolderPermissions,
} from "./permissions.ts";

/** Everything the engine's configuration is made from, as it is at this moment. */
export async function runtimeSnapshot(config: ServerConfig) {
  const roots = serverRoots({ configPath: config.configPath });
  const [record, locale, isOffered, mcpToolSettings, orgControls, lock] = await Promise.all([
    readRuntimeOpencodeConfig(config),
    readStoredLocale(config),
    artifactsOffered(config),
    readStoredMcpToolSettings(config),
    readStoredOrgControls(config),
    readBrivaneOrganization(config).then((bound) => readStoredModelLock(config, bound)),
  ]);
  const { workspaces, scratchRoot, orgSkillsRoot } = config;
  // Where a link stands in a project's place, programs name its files by their real paths.
  const realPaths = await Promise.all(
    workspaces.filter(isProject).map(({ path }) => normalizeWorkspacePath(path)),
  );
  const agentArea = { scratchRoot, orgSkillsRoot, inboxRoot: roots.agent.inbox };
  return {
    roots,
    record: {
      ...withoutUnvouchedRail(config, record),
      ...(config.leavesOutPlugins && { plugin: [] }),
    },
    options: {
      ownFolders: { ...claudeFolderDenials(roots), ...plenvoFolderPermissions(roots) },
      folders: workspaceFolderPermissions(workspaces, agentArea, realPaths),
      locale,
      artifactsOffered: isOffered,
      mcpToolSettings,
      mcpEnvironment: localMcpEnvironment(roots),
      orgControls,
      mcpInstalling: [...config.mcpTries.firstStarts.keys()],
      lockedModel: lock?.chat,
    },
  };
}
