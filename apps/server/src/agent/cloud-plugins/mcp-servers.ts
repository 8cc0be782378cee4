// The MCP servers that a plugin's MCP object brings, in the engine's form.
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { McpConfig } from "@ombrelay/types/mcp-config";
import { shownCommand, shownName } from "@ombrelay/types/shown-text";
import { isMcpName } from "../connectors/entry-rules.ts";
import { slugifyConfigObjectName } from "./placement.ts";
import type { CloudConfigObject } from "./resolved.ts";
import { trimmedTexts } from "./stored-values.ts";

/** By the name of the server's entry. */
export function pluginMcpConfigsFromPayload(
  { id, title, latestVersion }: CloudConfigObject,
  namespace: string,
): Map<string, McpConfig> {
  const payload = fieldsOf(
    latestVersion?.normalizedPayloadJson ?? jsonIn(latestVersion?.rawSourceText ?? ""),
  );
  const serversOf = (entries: [string, unknown][]) =>
    entries.flatMap(([name, value]) => {
      const config = normalizePluginMcpConfig(fieldsOf(value));
      return config ? [[pluginMcpName(name, id, namespace), config] as const] : [];
    });
  const named = serversOf([payload.mcp, payload.mcpServers].map(fieldsOf).flatMap(Object.entries));
  return new Map(named.length > 0 ? named : serversOf([[title, payload]]));
}

/** In place of these the engine puts in a variable, or the content of a file. */
const REFERENCE = /\{(?:env|file):[^}"]*\}/g;

/**
 * What the member allows with a server: the address that it calls and what it is sent of theirs, or the
 * command that it runs. The command's variables belong to it, since one such as NODE_OPTIONS can name
 * another program.
 */
export function whatServerRuns(value: unknown): string | null {
  const config = normalizePluginMcpConfig(fieldsOf(value));
  if (config?.type !== "local") {
    const sent = JSON.stringify([config?.headers, config?.oauth]).match(REFERENCE);
    const address = config?.url && shownName(config.url);
    return (sent ? `${address}, which is sent ${shownName(sent.join(", "))}` : address) ?? null;
  }
  const variables = Object.entries(config.environment ?? {}).map((variable) => variable.join("="));
  return shownCommand([...variables, ...(config.command ?? [])]);
}

/** The member's own servers share the map: the prefix keeps a plugin from replacing one of them. */
function pluginMcpName(given: string, objectId: string, namespace: string): string {
  const trimmed = given.trim();
  const name = isMcpName(trimmed) ? trimmed : slugifyConfigObjectName(trimmed, objectId);
  return name.startsWith(`${namespace}-`) ? name : `${namespace}-${name}`;
}

function normalizePluginMcpConfig(fields: Record<string, unknown>): McpConfig | undefined {
  const enabled = typeof fields.enabled === "boolean" ? fields.enabled : fields.disabled !== true;
  const url = nonBlank(fields.url);
  if (url) {
    const headers = textEntriesOf(fields.headers);
    const oauth = fields.oauth === true ? {} : isRecord(fields.oauth) && fields.oauth;
    return { type: "remote", url, enabled, ...(headers && { headers }), ...(oauth && { oauth }) };
  }
  const program = nonBlank(fields.command);
  const command = program ? [program, ...trimmedTexts(fields.args)] : trimmedTexts(fields.command);
  if (command.length === 0) return undefined;
  const environment = textEntriesOf(fields.environment) ?? textEntriesOf(fields.env);
  return { type: "local", command, enabled, ...(environment && { environment }) };
}

function textEntriesOf(map: unknown): Record<string, string> | undefined {
  const entries = Object.entries(fieldsOf(map)).map(([key, value]) => [key, nonBlank(value)]);
  const filled = entries.filter(([, value]) => value);
  return filled.length > 0 ? Object.fromEntries(filled) : undefined;
}
