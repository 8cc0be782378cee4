// Starts the usage counting of one server. Only a desktop build that may send telemetry counts.
import { AsyncResource } from "node:async_hooks";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import type { UpstreamFetch } from "../../agent/models/model-api.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { createChatReader } from "../../core/engine-client/client.ts";
import { readStoredUsage, writeStoredUsage } from "../../core/state/app-rows.ts";
import type { ResolveWorkspace } from "../../core/workspaces/resolve.ts";
import { engineMcpServers } from "../../engine/connectors/mcp-registration.ts";
import type { ServerTelemetry, TelemetryStartOptions } from "../telemetry/start.ts";
import { createUsageInsights, type UsageInsights } from "./counter.ts";
import { askForLabel } from "./label-call.ts";
import { memberMessages } from "./labels.ts";
import { usageMemoryFrom } from "./memory.ts";
import type { IsWanted, StepsBeforeSignIn, UsageBatch } from "./outbox.ts";
import { sendUsageBatch, sendUsageBeforeSignIn } from "./senders.ts";
import { createFeatureListener } from "./sources.ts";

/**
 * Floor for the batch interval when quietMs is set: a quietMs of 200 gives batches every 1000 ms,
 * one of 5000 gives 5000. An undefined quietMs leaves batchMs undefined too.
 */
const SHORTEST_BATCH_MS = 1000;

type Needs = {
  config: ServerConfig;
  options: TelemetryStartOptions | undefined;
  telemetry: ServerTelemetry;
  resolveWorkspace: ResolveWorkspace;
  brivaneFetch: UpstreamFetch;
};

/**
 * Returns undefined when the usage options or the target are absent, and then nothing is read,
 * sent or listened to. noteMemberMessage accepts that undefined and does nothing.
 */
export function startUsageInsights(needs: Needs): UsageInsights | undefined {
  const { config, options, telemetry, resolveWorkspace, brivaneFetch } = needs;
  if (!options?.usage || !options.target) return undefined;
  const { quietMs } = options.usage;
  const { tesselApiUrl } = options.target;
  const { level } = telemetry;

  const usage = createUsageInsights({
    // An unsettled level counts as not allowed, since it may still turn out to be off. As a
    // function, it sees later changes of the level.
    allowed: () => level.isSettled() && level.current() !== "off",
    async readMemory() {
      // Whatever happens meanwhile waits for the memory, and so for the level too.
      await telemetry.levelRead;
      // The record is rebuilt field by field, so one damaged chat entry is dropped alone and the
      // others stay.
      return usageMemoryFrom(await readStoredUsage(config));
    },
    writeMemory: (memory) => writeStoredUsage(config, memory),
    async readMessages({ workspaceId, sessionId: sessionID }) {
      // Imported when messages are first read, so starting the counter doesn't load it.
      const reads = await import("../../core/engine-client/chat-reads.ts");
      // The chat may be one of the last run's.
      const client = createChatReader(config, await resolveWorkspace(config, workspaceId));
      const { messages } = await reads.readWorkspaceSessionMessages(client, { sessionID });
      return memberMessages(messages);
    },
    // isWanted is handed on rather than asked here, because its answer matters only once the token
    // has been obtained.
    label: (request, isWanted) => askForLabel(config, brivaneFetch, request, isWanted),
    // Bound here, outside any request: its trace header would tie the counts to a member's trace.
    send: AsyncResource.bind((batch: UsageBatch, isWanted: IsWanted) =>
      sendUsageBatch(config, tesselApiUrl, batch, isWanted),
    ),
    sendBeforeSignIn: AsyncResource.bind((steps: StepsBeforeSignIn) =>
      sendUsageBeforeSignIn(tesselApiUrl, steps),
    ),
    // Passed as a function, so the organisation is looked up when it is needed and not fixed at
    // start.
    organisation: () => readBrivaneOrganization(config),
    quietMs,
    batchMs: quietMs && Math.max(quietMs, SHORTEST_BATCH_MS),
    log: (message) => console.warn(message),
  });
  usage.start();
  // Attached after start, so a tool call or scheduled run meets a started counter. The server list
  // is a function too, as the listener asks for it only when a tool's name is unknown.
  telemetry.messages.listen(createFeatureListener(usage, () => engineMcpServers(config)));
  return usage;
}
