// A remote connector may refuse each call while the engine goes on listing it as connected: its service
// was started again and forgot the session, or has ended the member's sign-in. Connected afresh, it
// works again, or is shown as waiting for a sign-in.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { isAskedAboutMcpServer, wasToolOf } from "@ombrelay/types/mcp-tool-names";
import type { PresentContext, PresentFeature } from "./feature.ts";

/**
 * How MCP clients word a request that the service refused, newer ones mostly without its status. A
 * tool's own failure doesn't count: connected afresh, the service would lose what the agent has open there.
 */
const REFUSAL =
  /^(Unauthorized$|(Streamable HTTP error: )?(Error POSTing to endpoint( \(HTTP 40[134]\))?:|Server returned 40[13] ))/;

export function createLostConnectors({ client }: Pick<PresentContext, "client">): PresentFeature {
  const refusedTools = new Set<string>();

  async function isAnotherAtWork(chat: string) {
    const { data } = await client.call("GET", "/session/status");
    const others = Object.entries(fieldsOf(data)).filter(([id]) => id !== chat);
    return others.some(([, status]) => fieldsOf(status)["type"] !== "idle");
  }

  async function connectAfresh() {
    const tools = [...refusedTools];
    refusedTools.clear();
    const { data } = await client.call("GET", "/config");
    const refused = Object.entries(fieldsOf(fieldsOf(data)["mcp"])).filter(
      ([name, config]) =>
        fieldsOf(config)["type"] === "remote" &&
        isAskedAboutMcpServer(name) &&
        tools.some((tool) => wasToolOf(name, tool)),
    );
    // The engine may take as long for its list as a silent connector, and the chat's next round waits.
    if (refused.length === 0) return;
    const { data: states } = await client.call("GET", "/mcp");
    for (const [name, config] of refused) {
      // The member may have switched it off or removed it since the engine read its settings.
      if (fieldsOf(fieldsOf(states)[name])["status"] !== "connected") continue;
      // Not awaited, since a silent one may take a minute. A failure is in the engine's list.
      void client.call("POST", "/mcp", { body: { name, config } });
    }
  }

  return {
    onEvent({ type, properties }) {
      if (type !== "message.part.updated") return;
      const { tool, state } = fieldsOf(properties?.["part"]);
      // The engine promises no name for the field with the failure's words.
      const { status, error, failure = error } = fieldsOf(state);
      if (status === "error" && typeof tool === "string" && REFUSAL.test(String(failure))) {
        refusedTools.add(tool);
      }
    },
    async whenIdle(chat) {
      // It would cut off another chat's call. That chat will be idle, too.
      if (refusedTools.size > 0 && !(await isAnotherAtWork(chat))) await connectAfresh();
    },
  };
}
