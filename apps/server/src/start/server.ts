// Assembles one running server, and stops its parts in order.

import { firstOf } from "@ombrelay/foundation/async/first-of";
import { optionalStep } from "@ombrelay/foundation/async/optional-step";
import { removeLeftTemporaryFiles } from "@ombrelay/foundation/files/temporary-files";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { createEnvService } from "@ombrelay/foundation/process/saved-variables";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import type { ScheduledTaskHooks } from "@ombrelay/types/scheduled-tasks";
import { createMcpToolSettings } from "../agent/connectors/tool-settings.ts";
import { readBrivaneOrganization } from "../agent/models/facts-cache.ts";
import { fetchBrivaneModels } from "../agent/models/fetch-models.ts";
import type { UpstreamFetch } from "../agent/models/model-api.ts";
import { repairCommands } from "../agent/skills/commands.ts";
import { unwatchSkillsFolder, watchSkillsFolder } from "../agent/skills/folder-watch.ts";
import { keepAddedFolderRules } from "../core/added-folders/engine-rules.ts";
import { createApprovalService } from "../core/changes/approvals.ts";
import { createReloadEventStore } from "../core/changes/reload-events.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { getBrivaneAccessTokenProvider } from "../core/desktop-slots/access-token.ts";
import { createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { resolveOpencodeDirectory } from "../core/engine-client/engine-folder.ts";
import { externalFetch } from "../core/http/outbound.ts";
import { createServerLogger } from "../core/http/server-log.ts";
import { createTokenService } from "../core/http/tokens.ts";
import {
  readStoredOrgControls,
  readStoredTelemetry,
  writeStoredTelemetry,
} from "../core/state/app-rows.ts";
import { orgControlRefusals } from "../core/state/organisation-controls.ts";
import { emitWorkspaceListChange } from "../core/workspaces/registry.ts";
import { createWorkspaceResolver } from "../core/workspaces/resolve.ts";
import { engineMcpServers, waitForSlowMcpServers } from "../engine/connectors/mcp-registration.ts";
import { keepMcpServersCurrent } from "../engine/connectors/mcp-server-changes.ts";
import {
  beginEngineMcpServerState,
  invalidateEngineMcpServerState,
} from "../engine/connectors/mcp-server-state.ts";
import { createProjectReloads } from "../engine/hosting/project-reloads.ts";
import { createPermissionAnswers } from "../engine/proxy/permission-answers.ts";
import { createWaitingMessages } from "../engine/proxy/waiting-messages.ts";
import { joinRail, type Rail } from "../features/rail/rail.ts";
import { createScheduledTasks, type ScheduledTasks } from "../features/scheduled-tasks/service.ts";
import { startServerTelemetry, type TelemetryStartOptions } from "../features/telemetry/start.ts";
import type { UsageInsights } from "../features/usage/counter.ts";
import { startUsageInsights } from "../features/usage/start.ts";
import { refusalOf } from "../opencode-plugins/publish/org-controls.ts";
import { createRoutes } from "../routes/create-routes.ts";
import { SERVER_VERSION } from "../version.ts";
import { type BoundPort, bindPort } from "./bind-port.ts";
import { createMemberChanges, type MemberChanges } from "./member-changes.ts";
import { createModelProxy } from "./model-proxy.ts";
import { createPipeline } from "./pipeline.ts";

/**
 * Every field may be left out, so `startServer(config)` alone gives a server with its own port,
 * its own rail and the system clock.
 */
export type ServerStartOptions = {
  /** The scheduled tasks' clock. */
  clock?: () => number;
  /** In place of the member's home folder. */
  home?: string;
  scheduledTaskHooks?: ScheduledTaskHooks;
  /** Whether another server runs the scheduled tasks now. */
  areTasksTaken?(): Promise<boolean>;
  telemetry?: TelemetryStartOptions;
  /** The client with which routes reach the maker's model API. */
  brivaneFetch?: UpstreamFetch;
  /**
   * The listener, when the caller has already bound the port. Otherwise the server binds its own.
   */
  boundPort?: BoundPort;
  /** When the caller has started an engine, which needs it too. Otherwise the server has its own. */
  rail?: Rail | undefined;
};

export type ServerHandle = MemberChanges & {
  /** The port the server holds, which may differ from the one asked for. */
  port: number;
  /** Resolves when the scheduler has looked for due tasks. */
  wakeScheduledTasks(): Promise<void>;
  /** Null until the stored level has been read: a default must not override the member's "off". */
  telemetryLevel(): TelemetryLevel | null;
  /** Call it before stopping the engine, or the active runs end as if their chats had failed. */
  stopScheduledTasks(): Promise<void>;
  /**
   * Ends what `startServer` began, and closes the port even when the caller had bound it. An
   * engine that the caller started stays the caller's to stop.
   */
  stop(): Promise<void>;
};

/**
 * In milliseconds. The standalone command allows 3000 ms for its whole stop, so a flush that hangs
 * still leaves up to a second for closing the port and the telemetry.
 */
const LAST_USAGE_FLUSH_MS = 2000;

/**
 * Builds the parts in the order in which they need each other: telemetry before usage, both before
 * the scheduled tasks, and all of them before the routes and the pipeline. Requests reach that
 * pipeline only once `setHandler` is called. A failure inside the `try` runs the same `stop` that
 * the handle offers, then reaches the caller as it was thrown.
 */
export async function startServer(
  config: ServerConfig,
  options: ServerStartOptions = {},
): Promise<ServerHandle> {
  const boundPort = options.boundPort ?? (await bindPort(config));
  // A function and not a list, so that whoever asks gets the engine's servers as they are at that
  // moment.
  const readEngineServers = () => engineMcpServers(config);
  const { isAmbiguous, isAlwaysAllowed } = createMcpToolSettings({ config, readEngineServers });
  // The organisation's stored controls are read again for each permission that gets checked, so a
  // control that changes while the server runs counts from the next check on, without a restart.
  const permissions = createPermissionAnswers(
    isAmbiguous,
    async (permission) =>
      refusalOf(orgControlRefusals(await readStoredOrgControls(config)), permission),
    isAlwaysAllowed,
  );
  const engineMcp = beginEngineMcpServerState(config);
  const reloadEvents = createReloadEventStore();
  const reloads = createProjectReloads({ config, reloadEvents });
  // Assigned last, after the handler is already set, although the waiting messages below refer to
  // it. They read the variable when a message comes. A message that arrives before the assignment
  // finds undefined and goes straight on to the reload.
  let memberChanges: Awaited<ReturnType<typeof createMemberChanges>> | undefined;
  const waitingMessages = createWaitingMessages({
    config,
    async getReadyForMessage(workspace) {
      // The rules come before the reload. Reading the organisation's rules is given
      // `reloadEvents`, so it can record something that needs a reload, and the next line then
      // deals with it before this message. In the other order the change would have to wait for
      // later work.
      await memberChanges?.rulesRead();
      await reloads.reloadBeforeWork(workspace);
    },
  });
  // These five stay undefined until the `try` block reaches them. `stop` can therefore run after a
  // start that failed halfway: its `?.` calls skip whatever was never started.
  let telemetry: ReturnType<typeof startServerTelemetry> | undefined;
  let usage: UsageInsights | undefined;
  let stopFolderRules: (() => Promise<void>) | undefined;
  let scheduledTasks: ScheduledTasks | undefined;
  let stopFollowingServers: (() => void) | undefined;
  // Used both before scheduled runs and by the member's changes. The import inside loads the
  // module at the first call and not with the server.
  async function readOrganisationRules() {
    const { refreshCapabilities } = await import("../features/artifacts/refresh.ts");
    await refreshCapabilities(config, reloadEvents);
  }
  // The order matters. Sources of new work end first: waiting messages, the following of MCP
  // servers, folder rules and scheduled tasks. Usage is flushed after that, so that it includes
  // what those last runs counted. The telemetry ends after the port, because each request is
  // answered inside one of its spans.
  const stop = async () => {
    // The predicate picks which waiting messages to stop, here all of them. `onFolderLeft` passes
    // a narrower one for a single workspace.
    waitingMessages.stop(() => true);
    stopFollowingServers?.();
    await Promise.all([stopFolderRules?.(), scheduledTasks?.stop()]);
    permissions.close();
    unwatchSkillsFolder(config);
    invalidateEngineMcpServerState(config, engineMcp);
    // The flush is skipped when the start failed before usage existed. Otherwise the stop waits
    // for it until the limit and then goes on without it.
    if (usage) await firstOf(usage.flush(), { ms: LAST_USAGE_FLUSH_MS });
    usage?.stop();
    await boundPort.stop();
    await telemetry?.stop();
  };

  try {
    const rail = options.rail ?? joinRail(config);
    const approvals = createApprovalService(config.approval);
    await optionalStep("removing old temporary files", removeLeftTemporaryFiles, undefined);
    watchSkillsFolder(config, reloadEvents);
    const tokens = createTokenService(config);
    telemetry = startServerTelemetry({
      config,
      version: SERVER_VERSION,
      options: options.telemetry,
      getAccessToken: getBrivaneAccessTokenProvider,
      getOrganisation: () => readBrivaneOrganization(config),
      memory: {
        read: () => readStoredTelemetry(config),
        write: (record) => writeStoredTelemetry(config, record),
      },
    });
    const { modelCalls, messages } = telemetry;
    // Wraps the answering of one request. The `call` it hands to its callback goes on to the
    // pipeline.
    const { request: inSpan } = telemetry.telemetry;
    // Usage, scheduled tasks, routes and pipeline share this one resolver, so a workspace is found
    // and repaired in the same way whoever asks for it.
    const resolveWorkspace = createWorkspaceResolver({
      async repair(workspace) {
        // Not awaited: the engine may take long, and the request that came can do without it.
        const isRepaired = await repairCommands({ config, reloadEvents });
        // Both conditions are needed: without a repair nothing has changed for the engine, and a
        // workspace that `engineInstances` doesn't hold has no running instance to reload.
        if (isRepaired && config.engineInstances.has(workspace))
          void reloads.reloadBeforeWork(workspace);
      },
    });
    // One function serves usage, the model list and the routes, so a replacement given in the
    // options catches the calls of all three.
    const { brivaneFetch = externalFetch } = options;
    usage = startUsageInsights({
      config,
      options: options.telemetry,
      telemetry,
      resolveWorkspace,
      brivaneFetch,
    });
    // Returns the function that ends the following. It works with `permissions`, so `stop` calls
    // it before closing them.
    stopFollowingServers = keepMcpServersCurrent(config, reloadEvents, permissions);
    const env = createEnvService();
    scheduledTasks = createScheduledTasks({
      config,
      clock: options.clock ?? Date.now,
      permissions,
      home: options.home,
      resolveWorkspace,
      createWorkspaceOpencodeClient,
      // Passes on the names of the saved variables and leaves out their values.
      envKeys: async () => (await env.list()).map(({ key }) => key),
      async readOrganisationSettings() {
        // `allSettled` waits for both and never rejects. If the models can't be fetched, the rules
        // are still read to the end, and the caller goes on with what is there.
        await Promise.allSettled([
          readOrganisationRules(),
          fetchBrivaneModels({ config, brivaneFetch }),
        ]);
      },
      async getReadyForRun(workspace) {
        // The reload comes first, because a reloaded engine may have to connect its MCP servers
        // again. Waiting for them before the reload would say nothing about the connections that
        // the run will use.
        await reloads.reloadBeforeWork(workspace);
        await waitForSlowMcpServers(config, workspace);
      },
      hooks: options.scheduledTaskHooks,
      areTasksTaken: options.areTasksTaken,
      telemetry: messages,
      onCreated: () => usage?.feature("scheduled_task_created"),
    });
    // Given to both the routes and the pipeline, so a deletion noticed in either place reaches all
    // three. Only the scheduled tasks' part is awaited; the caller can rely on that one being
    // finished.
    const onChatDeleted = async (chat: string) => {
      messages.chatDeleted(chat);
      usage?.chatDeleted(chat);
      await scheduledTasks?.chatDeleted(chat);
    };
    const routes = createRoutes({
      config,
      tokens,
      rail,
      env,
      permissions,
      telemetry,
      usage,
      scheduledTasks,
      reloads,
      waitingMessages,
      home: options.home,
      resolveWorkspace,
      onWorkspacesChanged: () => emitWorkspaceListChange(config),
      onFolderLeft(workspace) {
        // Only messages for the workspace being left are stopped, and those for other workspaces
        // keep waiting.
        waitingMessages.stop(({ workspaceId }) => workspaceId === workspace.id);
        // Permissions are forgotten under the folder that the engine uses for this workspace. The
        // workspace's own path serves when no such folder can be resolved.
        const folder = resolveOpencodeDirectory(workspace) ?? workspace.path;
        permissions.forgetFolder(createWorkspaceOpencodeClient(config, workspace), folder);
      },
      onChatDeleted,
      brivaneFetch,
    });
    const logger = createServerLogger(config);
    const services = { config, approvals, reloadEvents, tokens };
    const modelProxy = createModelProxy({ config, tokens, logger, modelCalls });
    const answer = createPipeline({
      ...services,
      routes,
      resolveWorkspace,
      waitingMessages,
      modelProxy,
      permissions,
      logger,
      messages,
      usage,
      onMemberMessage: scheduledTasks.chatContinued,
      onChatDeleted,
    });
    // The port has been bound since the beginning, but only from here do its requests reach the
    // pipeline, when everything that the pipeline uses exists.
    boundPort.setHandler((request) => inSpan(request, (call) => answer(request, call)));
    // Comes after the handler, so that a task which is due at once finds the server already
    // answering.
    await optionalStep("the scheduled tasks", scheduledTasks.start, undefined);
    const { home, agent } = serverRoots({ configPath: config.configPath, home: options.home });
    stopFolderRules = keepAddedFolderRules({ config, home, copiesRoot: agent.copies });
  } catch (error) {
    // This closes the port as well. A caller that bound it and also stops it after a failure, as
    // the standalone command does, stops it a second time.
    await stop();
    throw error;
  }

  const { level, checkLevel } = telemetry;
  memberChanges = await createMemberChanges({
    config,
    reloadEvents,
    readOrganisationRules,
    waitingMessages,
    permissions,
    scheduledTasks,
    usage,
    checkTelemetryLevel: checkLevel,
  });
  return {
    ...memberChanges,
    port: boundPort.port,
    wakeScheduledTasks: scheduledTasks.wake,
    telemetryLevel: () => (level.isSettled() ? level.current() : null),
    stopScheduledTasks: scheduledTasks.stop,
    stop,
  };
}
