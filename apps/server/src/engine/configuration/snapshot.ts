import { serverRoots } from "@ombrelay/foundation/folder-layout";
import type { ServerConfig } from "../../start/server-config.ts";
import {
  readStoredLocale,
  readStoredMcpToolSettings,
  readStoredOrgControls,
} from "../../state/app-rows.ts";
import { readRuntimeOpencodeConfig } from "../../state/engine-record.ts";
import { withoutUnvouchedRail } from "../../state/rail-origin.ts";
import { localMcpEnvironment } from "../environment/engine-environment.ts";
import { artifactsOffered } from "./offered-artifacts.ts";
import {
  claudeFolderDenials,
  plenvoFolderPermissions,
  workspaceFolderPermissions,
} from "./permissions.ts";

/** Everything the engine's configuration is made from, as it is at this moment. */
export async function runtimeSnapshot(config: ServerConfig) {
  const roots = serverRoots({ configPath: config.configPath });
  const [record, locale, isOffered, mcpToolSettings, orgControls] = await Promise.all([
    readRuntimeOpencodeConfig(config),
    readStoredLocale(config),
    artifactsOffered(config),
    readStoredMcpToolSettings(config),
    readStoredOrgControls(config),
  ]);
  const { workspaces, scratchRoot, orgSkillsRoot } = config;
  const agentArea = { scratchRoot, orgSkillsRoot, inboxRoot: roots.agent.inbox };
  return {
    roots,
    record: withoutUnvouchedRail(config, record),
    options: {
      ownFolders: { ...claudeFolderDenials(roots), ...plenvoFolderPermissions(roots) },
      folders: workspaceFolderPermissions(workspaces, agentArea),
      locale,
      artifactsOffered: isOffered,
      mcpToolSettings,
      mcpEnvironment: localMcpEnvironment(roots),
      orgControls,
    },
  };
}
