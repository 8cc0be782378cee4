// What the engine is told to be: its agents, plugins, providers and MCP servers, and what it may do.
// Decided from what is handed in alone; snapshot.ts reads that, and file.ts writes what comes out.
import { fieldsOf, isPlainObject } from "@ombrelay/foundation/values/plain-object";
import { sortedJson } from "@ombrelay/foundation/values/sorted-json";
import { composeOmbrelaySystemPrompt } from "../../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import type { McpToolSettings } from "../../core/state/app-rows.ts";
import {
  type RuntimeOpencodeConfig,
  runtimeMcpMap,
  runtimePluginList,
  runtimeProviderMap,
} from "../../core/state/engine-record.ts";
import { withBrivanePinned } from "../../core/state/model-provider.ts";
import {
  type OrgControlValues,
  orgControlOffServers,
  orgControlsPromptLine,
} from "../../core/state/organisation-controls.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { type FolderRules, permissionRules } from "./permissions.ts";
import { enginePluginFiles } from "./plugin-files.ts";
import { shellSandboxWrapperPath } from "./shell-sandbox.ts";

/** Beside the engine's record. What is absent is as on a new installation without projects. */
export type RenderOptions = {
  ownFolders?: FolderRules;
  folders?: FolderRules;
  /** The language chosen in Settings. */
  locale?: string | undefined;
  artifactsOffered?: boolean;
  mcpToolSettings?: McpToolSettings;
  /** What the member's own MCP servers get over the engine's environment. */
  mcpEnvironment?: Readonly<Record<string, string>>;
  orgControls?: OrgControlValues;
};

export type EngineConfig = ReturnType<typeof buildOmbrelayRuntimeConfigObjectFromSnapshot>;

export function buildOmbrelayRuntimeConfigObjectFromSnapshot(
  record: RuntimeOpencodeConfig,
  {
    ownFolders = {},
    folders = {},
    locale,
    artifactsOffered = true,
    mcpToolSettings = {},
    mcpEnvironment = {},
    orgControls = {},
  }: RenderOptions = {},
) {
  const provider = withBrivanePinned(runtimeProviderMap(record));
  const switchedOff = BUILT_IN_PROVIDERS.filter((id) => !Object.hasOwn(provider, id));
  const mcp = runtimeMcpMap(record);
  const shell = shellSandboxWrapperPath();
  return {
    default_agent: record.default_agent ?? "ombrelay",
    agent: agentsWith(promptFor(locale, orgControls)),
    plugin: [...enginePluginFiles(), ...runtimePluginList(record)],
    // An empty list is one too: an organisation that published no model offers none.
    enabled_providers: Object.keys(provider).sort(),
    ...(switchedOff.length > 0 && { disabled_providers: switchedOff }),
    ...(Object.keys(provider).length > 0 && { provider }),
    mcp: engineMcpEntries(mcp, mcpEnvironment, orgControlOffServers(orgControls)),
    ...(record.instructions && { instructions: record.instructions }),
    ...(shell && { shell }),
    experimental: { continue_loop_on_deny: true },
    permission: permissionRules({
      stored: record.permission,
      artifactsOffered,
      railOffered: isOffered(mcp, OMBRELAY_CLOUD_MCP_NAME),
      ownFolders,
      folders,
      mcpServers: Object.keys(mcp),
      mcpToolSettings,
      orgControls,
    }),
  };
}

/** Named besides the list of allowed ones, which the engine doesn't ask for providers of plugins. */
const BUILT_IN_PROVIDERS = ["opencode", "ombrelay"];

const isOffered = (mcp: Record<string, unknown>, name: string) =>
  Object.hasOwn(mcp, name) && fieldsOf(mcp[name]).enabled !== false;

/** The core comes first: by it the engine's plugins know the agent's own requests. */
function promptFor(locale: string | undefined, orgControls: OrgControlValues): string {
  const sections = {
    core: PROMPT_SECTIONS.core,
    replyLanguage: PROMPT_SECTIONS["reply-language"],
  };
  const paragraphs = composeOmbrelaySystemPrompt({ sections, locale }).map(({ body }) => body);
  const switchedOff = orgControlsPromptLine(orgControls);
  if (switchedOff) paragraphs.push(switchedOff);
  return paragraphs.join("\n\n");
}

function agentsWith(prompt: string) {
  const permission = {
    // Whether a repeated call is a mistake is for the agent to see, not for the member.
    doom_loop: "allow",
    // Skills of the engine and of earlier versions: the app says itself which skill to take.
    skill: {
      "customize-opencode": "deny",
      "get-started": "deny",
      "command-creator": "deny",
      "agent-creator": "deny",
      "plugin-creator": "deny",
    },
  };
  const tools = { todowrite: false, ombrelay_docs_search: false, ombrelay_followups: false };
  return {
    ombrelay: {
      description: "Brivane Plenvo default agent",
      mode: "primary",
      temperature: 0.7,
      top_p: 0.95,
      prompt,
      // Not for the other agent: its question would wait in a chat that the member doesn't see.
      permission: { question: "allow", ...permission },
      tools,
    },
    general: { description: "Multi-step work.", mode: "subagent", prompt, permission, tools },
    explore: { disable: true },
  };
}

/**
 * The MCP servers as the engine gets them, from the file and when they are registered with it. The
 * stored entries stay: the member's own choice returns with the administrator's.
 */
export const engineMcpEntries = (
  entries: Record<string, unknown>,
  environment: Readonly<Record<string, string>>,
  switchedOff: readonly string[] = [],
): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(entries).map(([name, entry]) => {
      if (!isPlainObject(entry)) return [name, entry];
      // The engine starts it, and would hand it the engine's own secrets and folders.
      const isMembersProgram = entry.type === "local" && name !== OMBRELAY_CLOUD_MCP_NAME;
      const own = { ...environment, ...fieldsOf(entry.environment) };
      return [
        name,
        {
          ...entry,
          ...(isMembersProgram && Object.keys(own).length > 0 && { environment: own }),
          ...(switchedOff.includes(name) && { enabled: false }),
        },
      ];
    }),
  );

/** The same settings always give the same text. Only the order of permission rules means something. */
export const engineConfigText = (document: object): string =>
  sortedJson(document, { keepOrderUnder: ["permission"] });
