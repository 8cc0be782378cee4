// Creates every route module with its dependencies, and builds the route table from them.

import { createEnvService, type EnvService } from "@ombrelay/foundation/process/saved-variables";
import type { UpstreamFetch } from "../agent/models/model-api.ts";
import { orgSkillCopiesOf } from "../agent/skills/org-copies/upkeep.ts";
import { createReloadEventStore } from "../core/changes/reload-events.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { externalFetch } from "../core/http/outbound.ts";
import type { Route } from "../core/http/routing.ts";
import { createTokenService, type TokenService } from "../core/http/tokens.ts";
import {
  createWorkspaceResolver,
  localFolderOf,
  type ResolveWorkspace,
} from "../core/workspaces/resolve.ts";
import { createProjectReloads, type ProjectReloads } from "../engine/hosting/project-reloads.ts";
import {
  createPermissionAnswers,
  type PermissionAnswers,
} from "../engine/proxy/permission-answers.ts";
import type { WaitingMessages } from "../engine/proxy/waiting-messages.ts";
import { createRail, type Rail } from "../features/rail/rail.ts";
import { createScheduledTasks, type ScheduledTasks } from "../features/scheduled-tasks/service.ts";
import type { ServerTelemetry } from "../features/telemetry/start.ts";
import type { UsageInsights } from "../features/usage/counter.ts";
import { createAddedWorkspaceRoutes } from "./added-workspaces.ts";
import { createAppSettingsRoutes } from "./app-settings.ts";
import { createApprovalAndReloadRoutes } from "./approvals-and-reloads.ts";
import { createArtifactReadRoutes } from "./artifact-reads.ts";
import { createAuditRoutes } from "./audit.ts";
import { createBrowserRoutes } from "./browser.ts";
import { createCapabilityRelayRoutes } from "./capability-relay.ts";
import { createChatFolderRoutes } from "./chat-folders.ts";
import { createChatRoutes } from "./chats.ts";
import { createCloudPluginRoutes } from "./cloud-plugins.ts";
import { createCloudSyncRoutes } from "./cloud-sync.ts";
import { createCommandRoutes } from "./commands.ts";
import { createConnectRoutes } from "./connect.ts";
import { createDevelopmentLogRoutes } from "./development-log.ts";
import { createDiagnosticPageRoutes } from "./diagnostic-page.ts";
import { createDiagnosticsRoutes } from "./diagnostics.ts";
import { createEngineConfigurationRoutes } from "./engine-configuration.ts";
import { createExtensionRoutes } from "./extensions.ts";
import { createFileRoutes } from "./files.ts";
import { createInboxRoutes } from "./inbox.ts";
import { createMcpServerRoutes } from "./mcp-servers.ts";
import { createMcpToolSettingsRoutes } from "./mcp-tool-settings.ts";
import { createModelRoutes } from "./models.ts";
import { createMoveBundleRoutes } from "./move-bundle.ts";
import type { WorkspaceOf } from "./needs.ts";
import { createOrgSkillCopyRoutes } from "./org-skill-copies.ts";
import { createPluginRoutes } from "./plugins.ts";
import { createPresentedFileRoutes } from "./presented-files.ts";
import { createPrintRoutes } from "./print.ts";
import { assertFolderAnswers } from "./project-folder.ts";
import { createProjectTransferRoutes } from "./project-transfer.ts";
import { createProviderRoutes } from "./providers.ts";
import { createPublishedArtifactRoutes } from "./published-artifacts.ts";
import { createRailRoutes } from "./rail.ts";
import { createReportingRoutes } from "./reporting.ts";
import { createSavedVariableRoutes } from "./saved-variables.ts";
import { createScheduledTaskRoutes } from "./scheduled-tasks.ts";
import { createSkillRoutes } from "./skills.ts";
import { createStatusRoutes } from "./status.ts";
import { createRouteTable } from "./table.ts";
import { createTokenRoutes } from "./tokens.ts";
import { createVoiceRoutes } from "./voice.ts";
import { createWorkspaceChange } from "./workspace-list.ts";
import { createWorkspaceSettingsRoutes } from "./workspace-settings.ts";
import { createWorkspaceRoutes } from "./workspaces.ts";

/** What a server run has made before its routes. */
export type RouteServices = {
  /**
   * The same object is passed on to the route modules that need it, so a field that one of them
   * changes while the server runs reads changed in the others too.
   */
  config: ServerConfig;
  tokens: TokenService;
  /**
   * Connect and rail routes get the whole rail, the skill routes only its catalogue.
   */
  rail: Rail;
  env: EnvService;
  permissions: PermissionAnswers;
  /** Undefined until it has started. */
  telemetry?: ServerTelemetry;
  /** Undefined where nothing is counted. */
  usage?: UsageInsights;
  /**
   * Serves three modules: its own routes, the chat routes through runChats, and the capability
   * relay through unattendedToken.
   */
  scheduledTasks: ScheduledTasks;
  /**
   * Offers two reloads that must not be mixed up: reload, which the workspace and approval routes
   * use, and reloadEveryFolder, which the provider routes use.
   */
  reloads: ProjectReloads;
  /**
   * Narrowed to the one function that the chat routes call, so a plain object with a hold function
   * will do, as in listRoutes below.
   */
  waitingMessages: Pick<WaitingMessages, "hold">;
  /** In place of the member's home folder. */
  home?: string;
  /**
   * Takes the config and a workspace id. Modules get it either bare, or wrapped as workspaceOf,
   * which reads the id from the route's parameters.
   */
  resolveWorkspace: ResolveWorkspace;
  /** Called after each change of the server's list of workspaces. */
  onWorkspacesChanged(): void;
  /** Called when the member has removed the last project that has this folder. */
  onFolderLeft(workspace: WorkspaceInfo): void;
  /** Called once the engine has deleted a chat. */
  onChatDeleted(chat: string): Promise<void>;
  /** The client that reaches the maker's model API. */
  brivaneFetch: UpstreamFetch;
};

/**
 * Makes the helpers that several modules share, then gives each module just the services it uses.
 * State that a module keeps in its closure, such as the run slots of the diagnostics routes,
 * belongs to one call of this function, so two calls give two tables that don't know of each
 * other's requests.
 */
export function createRoutes(services: RouteServices): Route[] {
  const { config, tokens, rail, resolveWorkspace, brivaneFetch } = services;
  const { onWorkspacesChanged, onFolderLeft, onChatDeleted } = services;
  // Resolves anew on each request, so a workspace added or changed since the last one is looked up
  // in the current config. A route without an id parameter passes an empty text and leaves the
  // refusal to the resolver.
  const workspaceOf: WorkspaceOf = ({ params }) => resolveWorkspace(config, params["id"] ?? "");
  /** For routes that open the workspace's folder: a remote one's path would name another here. */
  const projectOf: WorkspaceOf = async (context) => {
    // The lookup comes first, as the folder to test is known only from its result.
    const workspace = await workspaceOf(context);
    // Awaited before the workspace is returned: if the test rejects, the handler stops here and
    // never starts on its own file work. The inbox, presented file and file routes rely on this.
    await assertFolderAnswers(localFolderOf(workspace));
    return workspace;
  };
  const { reloads } = services;
  // Both functions are taken off their object and called without it, so neither may depend on
  // "this". The provider routes receive reloadEveryFolder under the name reloadEngine, so the same
  // name means a wider reload there than in the workspace routes.
  const { reload: reloadEngine, reloadEveryFolder } = reloads;
  // Made once and shared by the routes for added and for ordinary workspaces, so changes from both
  // go through one function that was given the same onWorkspacesChanged. The skill routes get that
  // callback directly instead.
  const changeWorkspaces = createWorkspaceChange({ config, onWorkspacesChanged });
  // The common needs of modules that work on a workspace. It carries the plain workspaceOf and not
  // projectOf, so a module given this bundle gets no folder test from its lookup and has to deal
  // with remote workspaces and folders that don't answer by itself.
  const ofWorkspaces = { config, workspaceOf, resolveWorkspace };
  // Read once, while the table is built: the routes keep the values that these fields have at this
  // moment. Home, telemetry and usage may be undefined, so the modules that get them must cope
  // with that.
  const { env, scheduledTasks, home, telemetry, usage } = services;
  // One value for both the connect routes and the routes of the copies, so the two work on the
  // same copies.
  const orgSkillCopies = orgSkillCopiesOf(config);
  // Each module returns an object keyed by method and path, such as "GET /dev/log", and the table
  // turns these into one list of routes. The diagnostic page is passed as an import function
  // rather than as its content, so building the table doesn't load it.
  return createRouteTable([
    createStatusRoutes({ config, workspaceOf }),
    createDevelopmentLogRoutes(),
    createDiagnosticPageRoutes(() => import("../features/diagnostic-page/page.ts")),
    createTokenRoutes({ tokens }),
    createConnectRoutes({ config, rail, orgSkillCopies }),
    createExtensionRoutes({ config, env }),
    createSavedVariableRoutes({ env }),
    createVoiceRoutes({ env }),
    createAddedWorkspaceRoutes({ config, changeWorkspaces }),
    createWorkspaceRoutes({
      config,
      workspaceOf,
      changeWorkspaces,
      reloadEngine,
      onFolderLeft,
    }),
    createChatRoutes({
      config,
      workspaceOf,
      waitingMessages: services.waitingMessages,
      runChats: scheduledTasks.runChats,
      onChatDeleted,
    }),
    createChatFolderRoutes({ config, workspaceOf, home }),
    createScheduledTaskRoutes(scheduledTasks),
    createRailRoutes({ rail, reloads, workspaceOf }),
    createDiagnosticsRoutes({ config }),
    createBrowserRoutes(),
    createModelRoutes({ config, workspaceOf, brivaneFetch }),
    createProviderRoutes({ config, reloadEngine: reloadEveryFolder }),
    createAppSettingsRoutes({ config }),
    createReportingRoutes({ telemetry, usage }),
    createWorkspaceSettingsRoutes(ofWorkspaces),
    createEngineConfigurationRoutes(ofWorkspaces),
    createAuditRoutes({ workspaceOf }),
    createInboxRoutes({ workspaceOf: projectOf }),
    createPresentedFileRoutes({ config, workspaceOf: projectOf }),
    createFileRoutes({ config, workspaceOf: projectOf }),
    createPluginRoutes(ofWorkspaces),
    createSkillRoutes({
      ...ofWorkspaces,
      catalogue: rail.catalogue,
      reloads: services.reloads,
      onWorkspacesChanged,
    }),
    createOrgSkillCopyRoutes({ config, copies: orgSkillCopies }),
    createCloudPluginRoutes(ofWorkspaces),
    createCloudSyncRoutes(ofWorkspaces),
    createMcpServerRoutes(ofWorkspaces),
    createMcpToolSettingsRoutes({ config, permissions: services.permissions }),
    createCommandRoutes(ofWorkspaces),
    createProjectTransferRoutes(ofWorkspaces),
    createCapabilityRelayRoutes({
      config,
      unattendedToken: scheduledTasks.unattendedToken,
      capabilityRan: telemetry?.messages.capabilityRan,
    }),
    createPublishedArtifactRoutes({ config }),
    createArtifactReadRoutes({ config }),
    createPrintRoutes({ config }),
    createMoveBundleRoutes({ config }),
    createApprovalAndReloadRoutes({ workspaceOf, reloadEngine }),
  ]);
}

/** The routes of a server with these settings, and the auth mode of each, without starting it. */
export const listRoutes = (config: ServerConfig): Pick<Route, "method" | "path" | "auth">[] =>
  createRoutes({
    config,
    permissions: createPermissionAnswers(async () => false),
    tokens: createTokenService(config),
    rail: createRail(config),
    env: createEnvService(),
    scheduledTasks: createScheduledTasks({
      config,
      clock: Date.now,
      permissions: createPermissionAnswers(async () => false),
      resolveWorkspace: createWorkspaceResolver(),
      createWorkspaceOpencodeClient,
      // An empty list is enough, because listRoutes keeps only the method, path and auth of each
      // route and calls no handler.
      envKeys: async () => [],
    }),
    reloads: createProjectReloads({ config, reloadEvents: createReloadEventStore() }),
    waitingMessages: { hold: (_, send) => send(new AbortController().signal) },
    resolveWorkspace: createWorkspaceResolver(),
    // The three callbacks do nothing, since they are called from handlers and none runs here. They
    // still have to be present, because RouteServices doesn't make them optional.
    onWorkspacesChanged() {},
    onFolderLeft() {},
    // Async, unlike the two above, as the type asks for a promise.
    async onChatDeleted() {},
    brivaneFetch: externalFetch,
  }).map(({ method, path, auth }) => ({ method, path, auth }));
