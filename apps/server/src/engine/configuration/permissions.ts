// What the agent may do without asking, as the engine's rules say it. The engine goes by the last
// rule that matches, so each layer here decides over those before it.

import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import { plenvoFolders, type Roots } from "@ombrelay/foundation/layout/folder-layout";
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
    execute_capability: capability,
    execute_locked_capability: capability,
    ...stored,
    // After the record's rules, so that nothing stored can allow them.
    run_attached_file: "ask",
    run_outside_sandbox: "ask",
    external_directory: {
      ...decided.ownFolders,
      ...stored.external_directory,
      ...decided.folders,
    },
  };
  // A server can be called anything, and "execute_*" is also true of the app's own tools.
  const mcpTools = mcpToolRules(decided.mcpServers, decided.mcpToolSettings);
  return inLayers(mcpTools, own, orgControlDenies(decided.orgControls));
}

/** Written out where they allow what the engine allows anyway, so that no "*" rule changes it. */
const artifactRules = (isOffered: boolean, publish: PublishPermission): Rules =>
  isOffered
    ? {
        publish,
        // A page can always be taken back, but not unasked with what others wrote there.
        withdraw: { "*": "allow", "records:*": "ask" },
        read_artifact: "allow",
      }
    : { publish: "deny", withdraw: "deny", read_artifact: "deny" };

/** One block of all layers: a permission that several name stands where the last one has it. */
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

/** The app's own folders are closed, but for what in them is there for the agent. */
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

/** What the member picked is open to every chat, and with it what the app keeps for each project. */
export function workspaceFolderPermissions(
  workspaces: readonly WorkspaceInfo[],
  { scratchRoot, orgSkillsRoot, inboxRoot }: AgentArea,
): FolderRules {
  const projects = workspaces.filter(isProject);
  const folders = [
    ...projects.flatMap((project) => [project.path, ...extraFoldersOf(project)]),
    ...scratchDirsFor(scratchRoot, projects),
    ...inboxDirsFor(inboxRoot, projects),
    ...(orgSkillsRoot ? [orgSkillsRoot] : []),
  ];
  return rulesFor(folders, "allow");
}

const rulesFor = (folders: readonly string[], action: "allow" | "deny"): FolderRules =>
  Object.fromEntries(folders.map((folder) => [folderKey(folder), action]));

/**
 * A wildcard in a folder's own name can't be escaped. "?" in its place is true of one character, and
 * so not of the folders beside it.
 */
const folderKey = (folder: string) => externalDirectoryKey(folder.replace(/[*?]/g, "?"));
