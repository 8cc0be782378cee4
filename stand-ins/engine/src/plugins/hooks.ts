/** What a plugin is given and the hooks it may return. */
import type { z } from "zod";
import type { ToolContext, ToolResult } from "../tool.ts";

/** A plugin is every function that its module exports. */
export type Plugin = (input: PluginInput, options?: unknown) => Hooks | Promise<Hooks>;

type PluginInput = {
  /** The folder that this instance of the plugin serves. */
  directory: string;
  /** The repository around it; "/" when there is none. */
  worktree: string;
  serverUrl: string;
  /** Calls the engine's own API. */
  client: unknown;
};

/** What each hook is told, and the object it may change. */
export type HookCalls = {
  /** Before a call is judged; a throw refuses the call, and its message is what the model reads. */
  "tool.execute.before": [
    input: { tool: string; sessionID?: string; callID?: string },
    output: { args: Record<string, unknown> },
  ];
  /** After a call, before the model reads its answer. */
  "tool.execute.answer": [
    input: {
      tool: string;
      sessionID: string;
      messageID: string;
      callID: string;
      args: Record<string, unknown>;
    },
    output: { text: string; metadata: Record<string, unknown> },
  ];
  /** Values laid over the environment of a shell command or terminal; none can be removed. */
  "shell.env": [
    input: { cwd: string; sessionID?: string; callID?: string },
    output: { env: Record<string, string> },
  ];
  /** The system texts of a model call. */
  "system.texts": [
    input: { sessionID?: string; agent: string; providerID: string; modelID: string },
    output: { system: string[] },
  ];
  /** The messages of a model call, with the bytes of their files. */
  "message.items": [
    input: { sessionID?: string; agent: string; providerID: string; modelID: string },
    output: { messages: unknown[] },
  ];
  /** A tool as the model is going to be offered it. */
  "tool.describe": [
    input: { tool: string },
    output: { description: string; parameters: Record<string, unknown> },
  ];
  /** The words of the browser's last page of a sign-in at an MCP server; plain text. */
  "oauth.page": [
    input: { server: string; error?: string },
    output: { title: string; text: string },
  ];
  /** Headers of a model call. */
  "model.headers": [
    input: { sessionID?: string; agent: string; providerID: string; modelID: string },
    output: { headers: Record<string, string> },
  ];
};

export type HookName = keyof HookCalls;

export type Hooks = {
  [Name in HookName]?: (...call: HookCalls[Name]) => unknown;
} & {
  tools?: Record<string, PluginTool>;
  /** Called for every event, and not awaited. */
  event?(call: { event: unknown }): unknown;
};

export type PluginTool = {
  description: string;
  /** The arguments: a zod object, or the fields of one. */
  args?: z.ZodType | Record<string, z.ZodType>;
  execute(args: Record<string, unknown>, context: PluginToolContext): Promise<PluginAnswer>;
};

type PluginToolContext = Omit<ToolContext, "metadata"> & {
  worktree: string;
  /** Keeps data with the call and shows it at once. */
  metadata(data: Record<string, unknown>): void;
};

type PluginAnswer = string | ({ text: string } & Partial<Omit<ToolResult, "output">>);
