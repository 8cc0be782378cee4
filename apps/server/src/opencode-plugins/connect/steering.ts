// What the agent is told, at each turn, about reaching the organisation's services and skills.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { isAskedAboutMcpServer } from "@ombrelay/types/mcp-tool-names";
import { shownName } from "@ombrelay/types/shown-text";
import type { PromptSections } from "../../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import { callLocalServer } from "../loopback-call.ts";

/** A turn goes on without the server's response after this long. */
const WAIT_MS = 2000;
/** Several hundred skills fit. A block without a limit could fill the model's whole context. */
const MAX_SKILLS_LENGTH = 150_000;

type Turn = { directory: string; provider: string; model: string };

export async function readSteering(turn: Turn, { waitMs = WAIT_MS } = {}): Promise<PromptSections> {
  const signal = AbortSignal.timeout(waitMs);
  const ask = (path: string) =>
    callLocalServer(`/experimental/connect/${path}`, { signal }).then(fieldsOf, () => undefined);
  const [state, skills] = await Promise.all([
    ask(`state?${new URLSearchParams({ ...turn, only: "routing" })}`),
    ask("skills?only=instruction"),
  ]);
  const discovery = PROMPT_SECTIONS["extension-discovery"].trim();
  const routing = PROMPT_SECTIONS[routingOf(state?.cloudHealth)];
  return {
    routing: { body: routing.replace("{{discovery}}", () => discovery) },
    missingConnectors: missingConnectorsOf(state?.cloudHealth),
    agentSurface: PROMPT_SECTIONS["agent-surface"],
    connectSkills: withinLimit(textOf(skills?.instruction) ?? ""),
  };
}

/** The section for the rail's health report, which is missing when it couldn't be read. */
function routingOf(health: unknown) {
  const { usable, usableByCurrentModel, phase, desired } = fieldsOf(health);
  if (usable === true && usableByCurrentModel !== false) return "cloud-connection";
  if (phase === "engine_disabled") return "connect-disabled";
  const needsSignIn = fieldsOf(desired).present === false || phase === "engine_needs_auth";
  return needsSignIn ? "connect-sign-in" : "extension-discovery";
}

/**
 * A silent server is "connecting" while the app tries it, and then "failed" again. If the prompt said
 * so, the model API would read the whole chat anew at each change, at the full price.
 */
const NOT_CONNECTED = "couldn't be connected so far";

const WAITS_FOR = new Map<unknown, string>([
  ["connecting", NOT_CONNECTED],
  ["failed", NOT_CONNECTED],
  ["needs_auth", "needs the member's sign-in"],
  ["needs_client_registration", "needs a client id in its settings"],
]);

/** The health report lists the states of all MCP servers, so they needn't be asked for again. */
function missingConnectorsOf(health: unknown) {
  const { servers } = fieldsOf(fieldsOf(health).engineInspection);
  const missing = (Array.isArray(servers) ? servers : []).flatMap((server) => {
    const { name, status } = fieldsOf(server);
    const why = WAITS_FOR.get(status);
    return why && typeof name === "string" && isAskedAboutMcpServer(name)
      ? `${shownName(name)} (${why})`
      : [];
  });
  if (missing.length === 0) return undefined;
  const list = missing.join(", ");
  return PROMPT_SECTIONS["missing-connectors"].replace("{{connectors}}", () => list);
}

/** Cuts the list after the last whole skill that fits, and says so. */
function withinLimit(block: string): string {
  if (block.length <= MAX_SKILLS_LENGTH) return block;
  const kept = block.slice(0, block.lastIndexOf("  <skill>", MAX_SKILLS_LENGTH));
  return `${kept}</available_skills>\nThe organisation has more skills than are listed here. Find the others with brivane-cloud_search_capabilities.`;
}
