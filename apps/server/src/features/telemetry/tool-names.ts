// The name that a tool has in a record. It is never one that a member or an organisation gave to a
// server or a connection.
import { FREE_ENGINE_TOOLS } from "@ombrelay/types/mcp-tool-names";

export const UNKNOWN_TOOL = "custom:tool";

const NAMED_TOOLS = new Set([
  ...FREE_ENGINE_TOOLS,
  ...["question", "publish", "withdraw", "read_artifact", "present", "unpack"],
  ...["create_skill", "offer_report"],
]);

const RELAY_TOOL = "execute_capability";
const CATALOGUE_ID = /^[a-z0-9][a-z0-9-]{0,39}$/;
const TOOL_NAME = /^[A-Za-z0-9][\w.:-]{0,79}$/;
/** All that follows is a name that somebody gave, also what stands after a dot. */
const SKILL_CAPABILITY = /^(?:skill|plugin):/;
const MAX_CAPABILITIES = 1000;

export function createToolNames() {
  /** By the engine's call id, oldest first. */
  const capabilities = new Map<string, string>();

  return {
    /** Remembers the name of a rail call that succeeded. */
    capabilityRan(callId: string, capability: string, catalogueId?: string): void {
      const [oldest] = capabilities.keys();
      if (oldest !== undefined && capabilities.size >= MAX_CAPABILITIES)
        capabilities.delete(oldest);
      capabilities.set(callId, capabilityName(capability, catalogueId));
    },

    nameOf({ tool, callId }: { tool: string; callId: string }): string {
      if (tool === RELAY_TOOL) return capabilities.get(callId) ?? UNKNOWN_TOOL;
      return NAMED_TOOLS.has(tool) ? tool : UNKNOWN_TOOL;
    },

    forget: (callId: string): void => void capabilities.delete(callId),
  };
}

/**
 * A capability is "connection.tool". Somebody named the connection, perhaps with dots, so its
 * catalogue id replaces all of that.
 */
function capabilityName(capability: string, catalogueId = ""): string {
  const dot = capability.lastIndexOf(".");
  const tool = capability.slice(dot + 1);
  if (dot < 0 || SKILL_CAPABILITY.test(capability) || !TOOL_NAME.test(tool)) return UNKNOWN_TOOL;
  return `${CATALOGUE_ID.test(catalogueId) ? catalogueId : "custom"}:${tool}`;
}
