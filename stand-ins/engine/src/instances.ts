/** What the engine is in one folder: its setup, plugins, MCP servers and tools. */
import type { Events } from "./events.ts";
import { createMcpConnections, type McpConfig } from "./mcp/connections.ts";
import type { McpCredentials } from "./mcp/credentials.ts";
import type { Rule } from "./permissions/rules.ts";
import { loadPlugins, type PluginHost } from "./plugins/host.ts";
import { withReferences } from "./setup/config-file.ts";
import type { Environment, Places } from "./setup/places.ts";
import { readSetup, type Setup } from "./setup/setup.ts";
import type { Tool } from "./tool.ts";
import { createBuiltInTools } from "./tools/index.ts";
import { repositoryOf } from "./tools/paths.ts";
import type { ShellEnvironment } from "./tools/shell.ts";
import { withinMs } from "./waiting.ts";

/** An MCP server that takes longer to connect joins a later model call. */
const MCP_WAIT_MS = 10_000;
/** The longest that a request for the servers' status waits. */
const MCP_STATUS_WAIT_MS = 2_000;

type Needs = {
  places: Places;
  environment: Environment;
  events: Events;
  mcpCredentials: McpCredentials;
  serverUrl(): string;
  clientFor(directory: string): unknown;
  /** The tools that work on chats. */
  createSessionTools(setup: Setup, rules: Rule[]): Tool[];
};
export type Instance = ReturnType<ReturnType<typeof createInstances>["of"]>;
export type Instances = ReturnType<typeof createInstances>;

export function createInstances(needs: Needs) {
  const { places, environment, events } = needs;
  const instances = new Map<string, ReturnType<typeof build>>();

  function build(directory: string) {
    const worktree = repositoryOf(directory) ?? "/";
    const dropped = new AbortController();
    let stopListening = () => {};
    const setup = readSetup(places, environment, directory);
    const plugins = setup.then(async ({ config }) => {
      const client = needs.clientFor(directory);
      const serverUrl = needs.serverUrl();
      const specs = config.plugin ?? [];
      const place = { directory, worktree, serverUrl, environment, client };
      const host = await loadPlugins({ specs, ...place });
      host.failures.forEach(tellFailure);
      if (!dropped.signal.aborted) stopListening = events.listen("everywhere", host.event);
      return host;
    });
    // A broken setup is read again by the next request, not kept until a reload.
    const forget = () => instances.get(directory) === instance && instances.delete(directory);
    plugins.catch(forget);

    const shellEnvironment: ShellEnvironment = async (place) =>
      (await (await plugins).trigger("shell.env", place, { env: {} })).env;
    const builtIn = createBuiltInTools({ directory, environment, shellEnvironment });

    const mcp = createMcpConnections({ environment, directory, credentials: needs.mcpCredentials });
    const added = new Set<string>();
    async function addMcp(name: string, config: McpConfig) {
      added.add(name);
      return mcp.add(name, await withReferences(config, environment, places.configFile));
    }
    /** Also for a server of the configuration that nobody has needed yet. */
    async function switchMcp(name: string, enabled: boolean) {
      const entry = (await setup).config.mcp?.[name];
      if (entry && !added.has(name)) return addMcp(name, { ...entry, enabled });
      return enabled ? mcp.connect(name) : mcp.disconnect(name);
    }
    let configured: Promise<unknown> | undefined;
    /** Connects the configuration's servers, once. */
    function connectConfigured() {
      configured ??= setup.then(({ config }) => {
        const entries = Object.entries(config.mcp ?? {}).filter(([name]) => !added.has(name));
        return Promise.all(entries.map(([name, entry]) => addMcp(name, entry)));
      });
      return configured;
    }

    let users = 0;
    async function tidyUp() {
      if (!dropped.signal.aborted || users > 0) return;
      stopListening();
      await mcp.dispose();
      (await plugins.catch(() => undefined))?.dispose();
    }
    const instance = {
      directory,
      worktree,
      setup,
      plugins,
      shellEnvironment,
      /** Fires when the next request will build the folder's instance anew. */
      dropped: dropped.signal,
      mcp: {
        ...mcp,
        add: addMcp,
        connect: (name: string) => switchMcp(name, true),
        disconnect: (name: string) => switchMcp(name, false),
        async status() {
          await withinMs(MCP_STATUS_WAIT_MS, connectConfigured());
          return mcp.status();
        },
      },
      /** The tools there are; the rules decide what some of them offer. */
      async tools(rules: Rule[] = []): Promise<Tool[]> {
        const connected = withinMs(MCP_WAIT_MS, connectConfigured());
        const [read, host] = await Promise.all([setup, plugins, connected]);
        const own = [...builtIn, ...needs.createSessionTools(read, rules)];
        const all = [...own, ...host.tools, ...mcp.tools()];
        return [...new Map(all.map((tool) => [tool.name, tool])).values()];
      },
      /** A turn under way keeps what it began with, also when the folder is reloaded meanwhile. */
      async use<Result>(work: () => Promise<Result>) {
        users += 1;
        try {
          return await work();
        } finally {
          users -= 1;
          await tidyUp();
        }
      },
      async drop() {
        forget();
        dropped.abort();
        await tidyUp();
      },
    };
    return instance;
  }

  function tellFailure({ spec, message, error }: PluginHost["failures"][number]) {
    console.error(`The plugin ${spec} was left out: ${message}`);
    if (!(error instanceof Error && error.name === "InstallFailure")) return;
    events.publish("everywhere", "session.error", { error: { data: { message } } });
  }

  return {
    of(directory: string) {
      const known = instances.get(directory);
      if (known) return known;
      const built = build(directory);
      instances.set(directory, built);
      return built;
    },
    drop: async (directory: string) => instances.get(directory)?.drop(),
    async dropAll() {
      await Promise.all([...instances.values()].map((instance) => instance.drop()));
    },
  };
}
