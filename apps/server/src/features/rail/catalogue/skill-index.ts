// Reads the index of the organisation's skills, which the rail publishes as an MCP resource.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import * as z from "zod";
import {
  createMcpSession,
  eventsIn,
  type McpFetch,
  type McpReply,
} from "../../../agent/connectors/mcp-http.ts";
import type { RailAddress } from "../../../agent/connectors/rail-address.ts";
import type { SkillIndexEntry } from "../../../core/config/rail-hooks.ts";
import { isEventStream } from "../../../core/engine-client/event-stream.ts";

const SKILL_INDEX_URI = "skill://index.json";
const CLIENT = { name: "ombrelay-server-skill-catalog", version: "1.0.0" };
const REQUEST_TIMEOUT_MS = 5000;

const text = z.string().refine(({ length }) => length <= 1024);

const provenance = z.object({
  source: z.looseObject({ kind: z.string(), ownerName: text.nullish() }),
  trust: z.enum(["organization", "untrusted"]),
});

const skill = z.looseObject({
  name: z
    .string()
    .max(64)
    .regex(/^[a-z0-9]+(-[a-z0-9]+)*$/),
  type: z.literal("skill-md"),
  title: text.optional(),
  description: text,
  marketplaceName: text.optional(),
  pluginName: text.optional(),
  url: z.string().startsWith("skill://"),
  capability: z.string().regex(/^(skill|plugin:[^:]+):[^:]+$/),
  provenance: provenance.optional().catch(undefined),
});

const skillIndex = z.object({
  $schema: z.literal("https://schemas.agentskills.io/discovery/0.2.0/schema.json"),
  // Colleagues share skills too, and a newer cloud may list other kinds. What one entry gets wrong
  // must not take the organisation's other skills away.
  skills: z.array(skill.nullable().catch(null)),
});

/** Null when the rail gives no index. Throws for a failed request and for an invalid index. */
export async function readMcpSkillIndex(
  { url, headers }: RailAddress,
  fetch?: McpFetch,
): Promise<SkillIndexEntry[] | null> {
  const session = createMcpSession({ url, headers, timeoutMs: REQUEST_TIMEOUT_MS, fetch });
  if (!resultOf(await session.initialize(CLIENT))) return null;
  await session.notifyInitialized();
  const contents = resultOf(
    await session.request("resources/read", { uri: SKILL_INDEX_URI }),
  )?.contents;
  const index = (Array.isArray(contents) ? contents : [])
    .map(fieldsOf)
    .find(({ uri, text }) => uri === SKILL_INDEX_URI && typeof text === "string");
  if (!index) return null;
  const { skills } = skillIndex.parse(JSON.parse(String(index.text)));
  return skills.filter((one) => one !== null);
}

/** Of an event stream, the first event counts. */
function resultOf(reply: McpReply): Record<string, unknown> | undefined {
  if (reply.status >= 500 || reply.status === 429)
    throw new Error(`The rail answered ${reply.status}.`);
  if (!reply.ok) return undefined;
  const json = isEventStream(reply) ? eventsIn(reply.text).find((data) => data) : reply.text;
  const message = [JSON.parse(json ?? "null")].flat().find(isRecord);
  return message && !("error" in message) && isRecord(message.result) ? message.result : undefined;
}
