// What feeds the counter: the member's messages, finished tool calls and the window's own records.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { isAddedServerTool } from "@ombrelay/types/mcp-tool-names";
import {
  isWordOf,
  type UsageFeature,
  type UsageRecord,
  WINDOW_USAGE_WORDS,
} from "@ombrelay/types/usage-lists";
import { chatPostOf, type EngineRequest, TURN_ACTIONS } from "../../engine/proxy/engine-request.ts";
import type { MessageListener } from "../telemetry/message-spans.ts";
import { postedRecords } from "../telemetry/posted-records.ts";
import { UNKNOWN_TOOL } from "../telemetry/tool-names.ts";
import type { UsageInsights } from "./counter.ts";

/** Notes a chat in which the engine took a message, a command or a shell line from the member. */
export function noteMemberMessage(
  usage: Pick<UsageInsights, "noteMessage"> | null | undefined,
  asked: EngineRequest,
  { workspaceId, ok }: { workspaceId: string; ok: boolean },
): void {
  const sessionId = asked.member && ok && chatPostOf(asked, TURN_ACTIONS);
  if (sessionId) usage?.noteMessage({ workspaceId, sessionId });
}

/** The posted records whose kind and value are on the window's lists. */
export const readUsageRecords = (body: unknown): UsageRecord[] =>
  postedRecords(body).flatMap((record) => {
    const { kind, value } = fieldsOf(record);
    if (typeof kind !== "string") return [];
    return isWordOf(WINDOW_USAGE_WORDS.get(kind) ?? [], value) ? [{ kind, value }] : [];
  });

/** `name` is the tool's name in records. That of a rail tool is "origin:tool". */
function featureOfTool(name: string, isAddedServers: boolean): UsageFeature | null {
  if (name === "skill") return "skill";
  if (name === "present") return "file_made";
  return isAddedServers || (name.includes(":") && name !== UNKNOWN_TOOL) ? "connector" : null;
}

/** Counts the features that successful tool calls and scheduled runs show. */
export function createFeatureListener(
  usage: Pick<UsageInsights, "feature">,
  mcpServers: () => Promise<string[]>,
): MessageListener {
  async function countTool(chat: string, name: string, engineName: string) {
    const servers = name === UNKNOWN_TOOL ? await mcpServers() : [];
    const feature = featureOfTool(name, isAddedServerTool(engineName, servers));
    if (feature) usage.feature(feature, chat);
  }
  return {
    tool(chat, name, engineName, failed) {
      // Without the list of servers the call isn't counted.
      if (!failed) countTool(chat, name, engineName).catch(() => {});
    },
    run: () => usage.feature("scheduled_run"),
  };
}
