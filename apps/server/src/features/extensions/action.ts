// The shape of one extension action.
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { SavedVariables } from "./openai.ts";

/** What a client is told of an action. */
export type ActionDescriptor = {
  extensionId: string;
  action: string;
  title: string;
  description: string;
  /** A JSON Schema of `args`. The action checks what it reads of them itself. */
  inputSchema: object;
};

export type ActionCall = {
  config: ServerConfig;
  env: SavedVariables;
  args: Record<string, unknown>;
  /** Where the caller works: its `directory` and `worktree`. */
  context: Record<string, unknown>;
};

export type ExtensionAction = ActionDescriptor & {
  call(given: ActionCall): Promise<{ result: object; path?: string }>;
};
