/** Loads the plugins of one folder and runs their hooks, in the order of the configuration. */
import { messageOf } from "../http/failure.ts";
import type { Tool } from "../tool.ts";
import type { HookCalls, HookName, Hooks } from "./hooks.ts";
import { loadModule } from "./modules.ts";
import { toolOfPlugin } from "./plugin-tool.ts";

type Needs = {
  /** File paths or addresses, or package names; with options where the configuration has them. */
  specs: (string | [string, ...unknown[]])[];
  client: unknown;
  directory: string;
  worktree: string;
  serverUrl: string;
  environment: NodeJS.ProcessEnv;
};

export type PluginHost = Awaited<ReturnType<typeof loadPlugins>>;
type PluginFailure = { spec: string; message: string; error: unknown };

export async function loadPlugins({ specs, environment, ...input }: Needs) {
  const loaded: string[] = [];
  const failures: PluginFailure[] = [];
  const hooks: Hooks[] = [];
  const tools = new Map<string, Tool>();
  let isListening = true;

  // Modules load in parallel; their hooks still run in the order of the list.
  const modules = specs.map((entry) => {
    const [spec, options] = typeof entry === "string" ? [entry] : entry;
    const functions = loadModule(spec, environment);
    functions.catch(() => {}); // reported in the loop below
    return { spec, options, functions };
  });
  for (const { spec, options, functions } of modules) {
    try {
      // One that fails takes the whole module with it.
      const own: Hooks[] = [];
      for (const plugin of await functions) own.push((await plugin(input, options)) ?? {});
      const offered = own.flatMap((one) => Object.entries(one.tools ?? {}));
      const made = offered.map(([name, tool]) => toolOfPlugin(name, tool, input.worktree));
      for (const tool of made) tools.set(tool.name, tool);
      hooks.push(...own);
      loaded.push(spec);
    } catch (error) {
      failures.push({ spec, message: messageOf(error), error });
    }
  }

  return {
    tools: [...tools.values()],
    loaded,
    failures,

    /**
     * Runs a hook of every plugin in order, on the same output. A throw skips the remaining ones.
     */
    async trigger<Name extends HookName>(
      name: Name,
      ...call: HookCalls[Name]
    ): Promise<HookCalls[Name][1]> {
      for (const own of hooks) {
        const hook = own[name] as ((...call: HookCalls[Name]) => unknown) | undefined;
        // Don't await a missing hook: the first real one may have to run before anything else does.
        if (hook) await hook.call(own, ...call);
      }
      return call[1];
    },

    event(event: unknown) {
      if (!isListening) return;
      for (const own of hooks) {
        if (!own.event) continue;
        Promise.try(() => own.event?.({ event })).catch((error) => {
          console.error("A plugin failed on an event.", error);
        });
      }
    },

    /** Ends the events. The other hooks stay: a call that is still running must not pass unguarded. */
    dispose() {
      isListening = false;
    },
  };
}
