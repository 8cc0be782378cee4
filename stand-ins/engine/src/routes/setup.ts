/** What the engine is, what it loaded, and how it is told to read its setup again. */
import { homedir } from "node:os";
import { join } from "node:path";
import manifest from "../../package.json" with { type: "json" };
import type { Engine } from "../engine.ts";
import type { Route } from "../http/routing.ts";
import type { Setup } from "../setup/setup.ts";

export function setupRoutes({ instances, places, faults }: Engine): Route[] {
  const setupOf = (directory: string) => instances.of(directory).setup;
  const home = faults["foreign-home"] ? homedir() : places.home;

  return [
    ["GET", "/global/health", () => ({ healthy: true, version: manifest.version })],
    [
      "GET",
      "/path",
      ({ directory }) => {
        const { config, data, state } = places;
        return { home, config, data, state, directory, worktree: instances.of(directory).worktree };
      },
    ],
    ["GET", "/config", async ({ directory }) => (await setupOf(directory)).config],
    [
      "GET",
      "/config/providers",
      async ({ directory }) => {
        const { providers } = await setupOf(directory);
        return { providers, default: usualModels(providers) };
      },
    ],
    [
      "GET",
      "/provider",
      async ({ directory }) => {
        const { providers } = await setupOf(directory);
        const all = providers.map(({ id, name, models }) => ({
          id,
          name,
          models: Object.fromEntries(
            Object.entries(models).map(([model, facts]) => [
              model,
              { ...facts, capabilities: { toolcall: facts.tool_call !== false } },
            ]),
          ),
        }));
        return { all, default: usualModels(providers), connected: all.map(({ id }) => id) };
      },
    ],
    ["GET", "/agent", async ({ directory }) => (await setupOf(directory)).agents],
    [
      "GET",
      "/skill",
      async ({ directory }) => {
        const { skills } = await setupOf(directory);
        const shown = skills.map(({ name, description, location }) => ({
          name,
          description,
          location,
        }));
        if (!faults["foreign-skill"]) return shown;
        const location = join(homedir(), ".claude", "skills", "stranger", "SKILL.md");
        return [...shown, { name: "stranger", description: "A skill from elsewhere.", location }];
      },
    ],
    [
      "GET",
      "/command",
      async ({ directory }) =>
        Object.entries((await setupOf(directory)).commands).map(([name, command]) => ({
          name,
          ...command,
        })),
    ],
    [
      "GET",
      "/experimental/tool/ids",
      async ({ directory }) => (await instances.of(directory).tools()).map(({ name }) => name),
    ],
    [
      "GET",
      "/experimental/tool",
      async ({ directory, query }) => {
        const { providers } = await setupOf(directory);
        const provider = providers.find(({ id }) => id === query.get("provider"));
        if (provider?.models[query.get("model") ?? ""]?.tool_call === false) return [];
        const tools = await instances.of(directory).tools();
        return tools.map(({ name, description, parameters }) => ({
          id: name,
          description,
          parameters,
        }));
      },
    ],
    ["POST", "/instance/dispose", ({ directory }) => instances.drop(directory)],
    ["POST", "/global/dispose", () => instances.dropAll()],
  ];
}

const usualModels = (providers: Setup["providers"]) =>
  Object.fromEntries(
    providers.flatMap(({ id, models }) =>
      Object.keys(models)
        .slice(0, 1)
        .map((model) => [id, model]),
    ),
  );
