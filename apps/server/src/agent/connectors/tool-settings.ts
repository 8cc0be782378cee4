// The member's choice for each tool of their own connectors, shown as the engine applies it.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  ambiguousToolKeys,
  canBeToolOf,
  engineToolKey,
  engineToolName,
  isAskedAboutMcpServer,
  isEngineBuiltInPermission,
  OMBRELAY_CLOUD_MCP_NAME,
  splitEngineToolKey,
} from "@ombrelay/types/mcp-tool-names";
import type {
  McpToolList,
  McpToolSetting,
  ResolvedMcpTool,
} from "@ombrelay/types/mcp-tool-settings";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readStoredMcpToolSettings, writeStoredMcpToolSetting } from "../../core/state/app-rows.ts";
import { readRuntimeMcpConfig } from "../../core/state/engine-record.ts";
import { cloudRailVouched } from "../../core/state/rail-origin.ts";
import { folderOfPrograms, knownMcpServerTools, listMcpServerTools } from "./tool-list.ts";

type Needs = {
  config: ServerConfig;
  /** The names of the servers that the engine is given now. */
  readEngineServers(): Promise<string[]>;
};

export function createMcpToolSettings({ config, readEngineServers }: Needs) {
  /** A listing sends the entry's headers to its address, so an unvouched rail counts as absent. */
  async function readEntry(server: string) {
    const entry = await readRuntimeMcpConfig(config, server);
    const isUsable = server !== OMBRELAY_CLOUD_MCP_NAME || cloudRailVouched(config, entry);
    return isUsable && isRecord(entry) ? entry : undefined;
  }

  async function readSettings(server: string, servers: string[]) {
    const all = await readStoredMcpToolSettings(config);
    const stored = new Map(Object.entries(all[server] ?? {}));
    const ambiguous = ambiguousToolKeys(servers, all);
    return {
      names: [...stored.keys()],
      of: (tool: string): McpToolSetting =>
        ambiguous.has(engineToolKey(server, tool))
          ? "ask_first"
          : (stored.get(tool) ?? stored.get(engineToolName(tool)) ?? "ask_first"),
    };
  }

  /** The server's tools that the engine knows by this name, as far as the server has listed them. */
  async function toolsOfName(server: string, engineName: string): Promise<string[]> {
    const entry = await readEntry(server);
    const names = entry ? knownMcpServerTools(entry).map(({ name }) => name) : [];
    return names.filter((name) => engineToolName(name) === engineName);
  }

  /** Which server's tool a permission question of the engine is about. */
  async function resolve(permission: string): Promise<ResolvedMcpTool> {
    const unknown = { server: null, tool: null };
    const servers = await readEngineServers();
    const key = splitEngineToolKey(permission, servers);
    if (!key) return unknown;
    const { server } = key;
    const settings = await readSettings(server, servers);
    let names = settings.names.filter((name) => engineToolName(name) === key.tool);
    if (names.length === 0) names = await toolsOfName(server, key.tool);
    if (names.length > 1) return unknown;
    const [tool = key.tool] = names;
    return { server, tool, setting: settings.of(tool) };
  }

  return {
    resolve,

    async isAlwaysAllowed(permission: string): Promise<boolean> {
      if (isEngineBuiltInPermission(permission)) return false;
      const found = await resolve(permission);
      return found.server !== null && found.setting === "always_allow";
    },

    /**
     * Whether the question may be about a connector's tool, but can't tell which. The tool
     * "directory" of a connector "external" asks as the engine does for every folder, and on Windows
     * rules ignore letter case.
     */
    async isAmbiguous(permission: string): Promise<boolean> {
      const servers = (await readEngineServers()).filter(isAskedAboutMcpServer);
      if (!servers.some((server) => canBeToolOf(server, permission))) return false;
      const isBuiltIn = isEngineBuiltInPermission(permission.toLowerCase());
      return isBuiltIn || (await resolve(permission)).server === null;
    },

    async list(server: string): Promise<McpToolList> {
      const entry = await readEntry(server);
      if (!entry) throw noSuchConnector(server);
      // A server that wants a sign-in, doesn't start or stays silent still has its settings shown.
      const folder = folderOfPrograms(config);
      const listed = await listMcpServerTools(entry, { folder }).catch(() => undefined);
      // Read after the listing, which may take seconds.
      const settings = await readSettings(server, await readEngineServers());
      const titles = new Map(listed?.map(({ name, title }) => [name, title]));
      const shown = new Set([...titles.keys()].flatMap((name) => [name, engineToolName(name)]));
      for (const name of settings.names) if (!shown.has(name)) titles.set(name, null);
      const tools = [...titles].map(([name, title]) => ({
        name,
        title,
        setting: settings.of(name),
      }));
      return { listed: listed !== undefined, tools };
    },

    /** The tool need not be one that the server lists. */
    async set(server: string, tool: string, setting: McpToolSetting) {
      if (!isAskedAboutMcpServer(server)) {
        const message = `${server} is not one the agent asks about, so it has no tool settings.`;
        throw new ApiError(400, "mcp_not_asked_about", message);
      }
      const servers = await readEngineServers();
      if (!servers.includes(server)) throw noSuchConnector(server);
      const engineName = engineToolName(tool);
      const listed = await toolsOfName(server, engineName);
      const twin = listed.length > 1 && listed.find((name) => name !== tool);
      if (twin && setting === "always_allow") {
        const message = `The agent can't tell ${tool} from ${server}'s other tool ${twin}, so it asks before both.`;
        throw new ApiError(409, "mcp_tool_ambiguous", message);
      }
      const settings = await readSettings(server, servers);
      // A question's card may have known the tool only by the engine's name for it.
      const isUnderEngineName = settings.names.includes(engineName) && !listed.includes(engineName);
      const name = isUnderEngineName ? engineName : tool;
      const { changed } = await writeStoredMcpToolSetting(config, server, name, setting);
      return { changed, before: settings.of(tool) };
    },
  };
}

const noSuchConnector = (server: string) =>
  new ApiError(404, "mcp_not_found", `There is no connector called ${server}.`);
