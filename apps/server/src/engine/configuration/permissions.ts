// The engine's permission rules: what the agent may do without asking. The last matching rule wins,
// so each layer here overrides those before it.

import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import { plenvoFolders, type Roots } from "@ombrelay/foundation/layout/folder-layout";
import { WITHDRAW_RECORDS_PATTERN_PREFIX } from "@ombrelay/types/artifacts";
import {
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import {
  OFFER_REPORT_PERMISSION,
  RUN_ATTACHED_FILE_PERMISSION,
  RUN_OUTSIDE_SANDBOX_PERMISSION,
} from "@ombrelay/types/run-permissions";
import { mcpToolRules } from "../../agent/connectors/tool-rules.ts";
import { extraFoldersOf } from "../../core/added-folders/project-folders.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { externalDirectoryKey } from "../../core/engine-client/folder-pattern.ts";
import type { McpToolSettings } from "../../core/state/app-rows.ts";
import type { PublishPermission, RuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { type OrgControlValues, orgControlDenies } from "../../core/state/organisation-controls.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { inboxDirsFor, scratchDirsFor } from "../../core/workspaces/chat-folders.ts";

/** By permission, or by pattern within one. */
type Rules = Record<string, unknown>;
export type FolderRules = Record<string, "allow" | "deny">;

type Decided = {
  /** What the engine's record holds. */
  stored: RuntimeOpencodeConfig["permission"];
  artifactsOffered: boolean;
  railOffered: boolean;
  /** The rules about the app's own folders and about the member's projects. */
  ownFolders: FolderRules;
  folders: FolderRules;
  mcpServers: readonly string[];
  mcpToolSettings: McpToolSettings;
  orgControls: OrgControlValues;
};

export function permissionRules(decided: Decided): Rules {
  const { publish = "allow", ...stored } = decided.stored ?? {};
  const capability = decided.railOffered ? "ask" : "deny";
  const own: Rules = {
    ...artifactRules(decided.artifactsOffered, publish),
    // The app's own tool of that name takes its place, and waits for the member's answer.
    [`${OMBRELAY_CLOUD_MCP_NAME}_execute_capability`]: "deny",
    [EXECUTE_CAPABILITY_PERMISSION]: capability,
    [EXECUTE_LOCKED_CAPABILITY_PERMISSION]: capability,
    ...stored,
    // After the record's rules, so that nothing stored can allow them.
    [RUN_ATTACHED_FILE_PERMISSION]: "ask",
    [RUN_OUTSIDE_SANDBOX_PERMISSION]: "ask",
    [OFFER_REPORT_PERMISSION]: "ask",
    external_directory: {
      ...decided.ownFolders,
      ...stored.external_directory,
      ...decided.folders,
    },
  };
  // First, since a server may have any name: "execute_*" also matches the app's own tools.
  const mcpTools = mcpToolRules(decided.mcpServers, decided.mcpToolSettings);
  return inLayers(mcpTools, own, orgControlDenies(decided.orgControls));
}

/** Explicit even where the engine allows by default, so that no "*" rule overrides them. */
const artifactRules = (isOffered: boolean, publish: PublishPermission): Rules =>
  isOffered
    ? {
        publish,
        // Withdrawing a page is allowed, but asks first when that would remove what others wrote
        // there.
        withdraw: { "*": "allow", [`${WITHDRAW_RECORDS_PATTERN_PREFIX}*`]: "ask" },
        read_artifact: "allow",
      }
    : { publish: "deny", withdraw: "deny", read_artifact: "deny" };

/**
 * Merges the layers. A permission that several name gets the position and the value of the last.
 */
function inLayers(...layers: Rules[]): Rules {
  const rules = new Map<string, unknown>();
  for (const [permission, rule] of layers.flatMap((layer) => Object.entries(layer))) {
    rules.delete(permission);
    rules.set(permission, rule);
  }
  return Object.fromEntries(rules);
}

/** Another assistant's folders are refused at once. The layout names them with wildcards. */
export const claudeFolderDenials = ({ files }: Pick<Roots, "files">): FolderRules =>
  Object.fromEntries(files.claudeFolders.map((folder) => [externalDirectoryKey(folder), "deny"]));

/** The app's own folders are denied, except those meant for the agent. */
export function plenvoFolderPermissions(roots: Roots): FolderRules {
  const { agent, engine, platform } = roots;
  const { join } = pathRulesOf(platform);
  const forTheAgent = [
    agent.scratch,
    agent.inbox,
    agent.copies,
    agent.orgSkills,
    join(agent.plugins, "skills"),
    engine.tmp,
    join(engine.configRoot, "skills"),
    join(engine.data, "tool-output"),
  ];
  return { ...rulesFor(plenvoFolders(roots).protected, "deny"), ...rulesFor(forTheAgent, "allow") };
}

type AgentArea = {
  scratchRoot?: string | undefined;
  orgSkillsRoot?: string | undefined;
  inboxRoot: string;
};

/**
 * Allows the folders that the member picked, and the app's folders for each project, in every chat.
 */
export function workspaceFolderPermissions(
  workspaces: readonly WorkspaceInfo[],
  { scratchRoot, orgSkillsRoot, inboxRoot }: AgentArea,
  realPaths: readonly string[] = [],
): FolderRules {
  const projects = workspaces.filter(isProject);
  const folders = [
    ...projects.flatMap((project) => [project.path, ...extraFoldersOf(project)]),
    ...realPaths,
    ...scratchDirsFor(scratchRoot, projects),
    ...inboxDirsFor(inboxRoot, projects),
    ...(orgSkillsRoot ? [orgSkillsRoot] : []),
  ];
  return rulesFor(folders, "allow");
}

const rulesFor = (folders: readonly string[], action: "allow" | "deny"): FolderRules =>
  Object.fromEntries(folders.map((folder) => [folderKey(folder), action]));

/**
 * A wildcard in a folder's name can't be escaped. Replacing it with "?" matches only one character,
 * so the rule doesn't cover the neighbouring folders.
 */
const folderKey = (folder: string) => externalDirectoryKey(folder.replace(/[*?]/g, "?"));
