// The MCP servers that a plugin's MCP object brings, in the engine's form.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { McpConfig } from "@ombrelay/types/mcp-config";
import { shownCommand, shownName } from "@ombrelay/types/shown-text";
import { isMcpName } from "../connectors/entry-rules.ts";
import { variablesWithoutValue } from "../connectors/variables.ts";
import { pluginDigits, slugifyConfigObjectName } from "./placement.ts";
import { trimmedTexts } from "./stored-values.ts";

/** Stands for the plugin's own folder, which an installed plugin doesn't have. */
const CLAUDE_PLUGIN_ROOT_VAR = `\${CLAUDE_PLUGIN_ROOT}`;

/** The servers that an MCP document defines, by name. `title` names one that is the document itself. */
export function definedServers(document: unknown, title: string): Map<string, object> {
  const fields = fieldsOf(document);
  const { mcp, mcpServers, url, command } = fields;
  const maps = [mcp, mcpServers].filter(isRecord);
  if (maps.length === 0) maps.push(url || command ? { [title]: fields } : fields);
  const entries = maps.flatMap(Object.entries<unknown>);
  return new Map(entries.flatMap(([name, server]) => (isRecord(server) ? [[name, server]] : [])));
}

/** `unreachable` are the names of those without an address or a command. */
export async function readPluginServers(defined: ReadonlyMap<string, object>) {
  const servers = new Map<string, McpConfig>();
  const unreachable: string[] = [];
  const warnings: string[] = [];
  for (const [name, server] of defined) {
    const text = JSON.stringify(server);
    const read = async (own?: Record<string, string>) =>
      normalizePluginMcpConfig(JSON.parse(await withEngineReferences(text, own)));
    const config = await read();
    // What the entry's own environment sets, the program puts into its arguments itself. The engine doesn't
    // know it, and the process list would show it.
    if (config?.type === "local") {
      Object.assign(config, { command: (await read(config.environment))?.command });
    }
    if (text.includes(CLAUDE_PLUGIN_ROOT_VAR)) warnings.push(isLocal(name));
    else if (config) servers.set(name, config);
    else unreachable.push(name);
  }
  return { servers, unreachable, warnings };
}

const isLocal = (name: string) =>
  `MCP server "${name}" uses ${CLAUDE_PLUGIN_ROOT_VAR} (a plugin-local command), which Ombrelay does not support yet. It was skipped.`;

export const noServerFound = (name: string) =>
  `MCP component "${name}" could not be installed: no server config with a "url" or "command" was found.`;

/**
 * Plugins write a variable as "${NAME}" or "${NAME:-default}", and the engine as "{env:NAME}", which
 * has no default. One that `own` sets to another value stays as it is.
 */
async function withEngineReferences(
  text: string,
  own: Record<string, string> = {},
): Promise<string> {
  const written = /\$\{(\w+)(?::-([^}]*))?\}/g;
  const references = text.replace(written, "{env:$1}");
  const unset = references === text ? [] : await variablesWithoutValue(references);
  return text.replace(written, (asWritten, name: string, usual?: string) => {
    const reference = usual && unset.includes(name) ? usual : `{env:${name}}`;
    return (own[name] ?? reference) === reference ? reference : asWritten;
  });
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

/**
 * The member's own servers share the map: the prefix keeps a plugin from replacing one of them. It is
 * short, since a tool's name begins with its server's, and model APIs allow 64 characters in all.
 */
export function pluginMcpName(
  given: string,
  objectId: string,
  { pluginId, knownServers }: { pluginId: string; knownServers: readonly string[] },
): string {
  const trimmed = given.trim();
  const name = isMcpName(trimmed) ? trimmed : slugifyConfigObjectName(trimmed, objectId);
  const digits = pluginDigits(pluginId);
  const prefix = `plugin-${digits}-`;
  // Earlier versions of the app gave longer names. The member's sign-in and tool settings hang on them.
  const earlier = knownServers.find((one) => one.endsWith(`-${digits}-plugin-${name}`));
  return earlier ?? (name.startsWith(prefix) ? name : prefix + name);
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
