// Renders the engine's configuration: its agents, plugins, providers, MCP servers and permissions.
// It is a pure function of its input; snapshot.ts reads the input and file.ts writes the result.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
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
import { BRIVANE_PROVIDER_ID, withBrivanePinned } from "../../core/state/model-provider.ts";
import {
  type OrgControlValues,
  orgControlOffServers,
  orgControlsPromptLine,
} from "../../core/state/organisation-controls.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { type FolderRules, permissionRules } from "./permissions.ts";
import { enginePluginFiles } from "./plugin-files.ts";
import { shellSandboxWrapperPath } from "./shell-sandbox.ts";

/**
 * The input besides the engine's record. The defaults are those of a new installation without
 * projects.
 */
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
  /** The MCP servers that are still being installed. */
  mcpInstalling?: readonly string[];
  /** The model that the organisation has locked its members to. */
  lockedModel?: string | undefined;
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
    mcpInstalling = [],
    lockedModel,
  }: RenderOptions = {},
) {
  const provider = withBrivanePinned(withWindowOf(lockedModel, runtimeProviderMap(record)));
  const switchedOff = BUILT_IN_PROVIDERS.filter((id) => !Object.hasOwn(provider, id));
  const mcp = runtimeMcpMap(record);
  const shell = shellSandboxWrapperPath();
  const isPublishingForbidden = artifactsOffered && record.permission?.publish === "deny";
  return {
    default_agent: record.default_agent ?? "ombrelay",
    agent: agentsWith(
      promptFor(locale, orgControlsPromptLine(orgControls, !isPublishingForbidden)),
    ),
    plugin: [...enginePluginFiles(), ...runtimePluginList(record)],
    // Written even when empty: an organisation that published no model offers none.
    enabled_providers: Object.keys(provider).sort(),
    ...(switchedOff.length > 0 && { disabled_providers: switchedOff }),
    ...(Object.keys(provider).length > 0 && { provider }),
    mcp: engineMcpEntries(mcp, mcpEnvironment, [
      ...orgControlOffServers(orgControls),
      ...mcpInstalling,
    ]),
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

/**
 * Disabled by name, since the engine doesn't apply `enabled_providers` to providers from plugins.
 */
const BUILT_IN_PROVIDERS = ["opencode", "ombrelay"];

/**
 * The locked model answers whichever one the engine names. Should the engine go by a larger window, it
 * would summarise a chat too late, and the model API would refuse each further message.
 */
function withWindowOf(
  locked: string | undefined,
  providers: Record<string, Record<string, unknown>>,
): Record<string, Record<string, unknown>> {
  const brivane = providers[BRIVANE_PROVIDER_ID];
  const models = fieldsOf(brivane?.models);
  const windowOf = (model: unknown) => Number(fieldsOf(fieldsOf(model).limit).context);
  const window = windowOf(models[locked ?? ""]);
  if (!(window > 0)) return providers;
  const fitted = Object.entries(models).map(([id, model]) => {
    const { limit, ...rest } = fieldsOf(model);
    const isLarger = windowOf(model) > window;
    return [id, isLarger ? { ...rest, limit: { ...fieldsOf(limit), context: window } } : model];
  });
  return {
    ...providers,
    [BRIVANE_PROVIDER_ID]: { ...brivane, models: Object.fromEntries(fitted) },
  };
}

const isOffered = (mcp: Record<string, unknown>, name: string) =>
  Object.hasOwn(mcp, name) && fieldsOf(mcp[name]).enabled !== false;

/** The core section comes first: the engine's plugins recognise the agent's own requests by it. */
function promptFor(locale: string | undefined, switchedOff: string | undefined): string {
  const sections = {
    core: PROMPT_SECTIONS.core,
    replyLanguage: PROMPT_SECTIONS["reply-language"],
  };
  const paragraphs = composeOmbrelaySystemPrompt({ sections, locale }).map(({ body }) => body);
  if (switchedOff) paragraphs.push(switchedOff);
  return paragraphs.join("\n\n");
}

function agentsWith(prompt: string) {
  const permission = {
    // The member isn't asked about a repeated call; a plugin points it out to the agent.
    doom_loop: "allow",
    // Skills of the engine and of earlier versions, which the app's own skills replace.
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
      mode: "primary" as const,
      temperature: 0.7,
      top_p: 0.95,
      prompt,
      // Only the main agent may ask: a sub-agent's question would wait in a chat that the member
      // doesn't see.
      permission: { question: "allow", ...permission },
      tools,
    },
    general: { description: "Multi-step work.", mode: "subagent", prompt, permission, tools },
    explore: { disable: true },
  };
}

/**
 * The MCP servers as the engine gets them, both in the file and when they are registered. The
 * stored entries don't change, so the member's choice applies again once the administrator lifts a
 * control.
 */
export const engineMcpEntries = (
  entries: Record<string, unknown>,
  environment: Readonly<Record<string, string>>,
  switchedOff: readonly string[] = [],
): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(entries).map(([name, entry]) => {
      if (!isRecord(entry)) return [name, entry];
      // The engine starts a local server, which would otherwise inherit its secrets and folders.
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

/** Deterministic: keys are sorted, except in permission rules, where the order matters. */
export const engineConfigText = (document: object): string =>
  sortedJson(document, { keepOrderUnder: ["permission"] });
