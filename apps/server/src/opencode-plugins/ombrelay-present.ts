// The engine's plugin that keeps the agent in its folders and gives its shell the member's own setup.
// The engine takes every export of this module for a plugin.
import { ENGINE_SECRET_ENV_NAMES } from "../agent/environment/engine-variables.ts";
import type { EngineHooks } from "./engine-hooks.ts";
import { createChatOfCall, type EngineClient } from "./present/chat-of-call.ts";
import { memberShellValues } from "./present/engine-settings.ts";
import { createGuards } from "./present/guards.ts";
import type { BeforeToolCall } from "./present/tool-calls.ts";

type Served = { directory: string; worktree?: string; client: EngineClient };

export async function ombrelayPresent({ directory, worktree, client }: Served) {
  let guards: BeforeToolCall | undefined;
  return {
    // Made at the first call: a failure then refuses the call, while one here would have the engine
    // drop the plugin and run every call unguarded.
    async "tool.execute.before"(input, output) {
      guards ??= createGuards({ directory, worktree, chatOfCall: createChatOfCall(client) });
      await guards(input, output);
    },

    async "shell.env"(_call, output) {
      // A value can be replaced and never removed, so what no program may have becomes empty.
      for (const name of ENGINE_SECRET_ENV_NAMES) output.env[name] = "";
      Object.assign(output.env, memberShellValues());
    },
  } satisfies EngineHooks;
}
