// What the engine lets its plugins do: the hooks that the plugins here implement.
import type { ChatMessage } from "../core/engine-client/chat-messages.ts";
import type { BeforeToolCall } from "./folder-guards/tool-calls.ts";

/** What the engine hands its plugins to call its own API. It returns a failure as `error`. */
export type EngineClient = {
  call(
    method: string,
    path: string,
    options?: { body?: unknown },
  ): Promise<{ data?: unknown; error?: unknown }>;
};

/** What each instance of a plugin is given. The engine makes one for every folder it serves. */
export type PluginInput = { directory: string; worktree?: string; client: EngineClient };

export type ToolContext = {
  sessionID: string;
  messageID: string;
  callID: string;
  directory: string;
  worktree: string;
  agent: string;
  /** Fires when the member presses Stop. */
  abort: AbortSignal;
  /** Weighs the permission rules, which may ask the member. Throws on a refusal. */
  ask(request: {
    permission: string;
    patterns: string[];
    always: string[];
    metadata?: object;
  }): Promise<void>;
  /** Stores data with the call, where the window can read it. */
  metadata(data: Record<string, unknown>): void;
};

/** A tool that a plugin offers. The message of an error that it throws is what the model reads. */
export type PluginTool = {
  description: string;
  /** A zod object, or the fields of one. The engine checks the arguments against it. */
  args?: object;
  execute(args: Record<string, unknown>, context: ToolContext): Promise<string>;
};

export type EngineEvent = { type: string; properties?: Record<string, unknown> };

/** The chat that the event reports as idle; undefined for any other event. */
export function idleChatOf({ type, properties }: EngineEvent): string | undefined {
  const chat = type === "session.idle" ? properties?.["sessionID"] : undefined;
  return typeof chat === "string" ? chat : undefined;
}

type ModelCall = { sessionID?: string; agent: string; providerID: string; modelID: string };

export type EngineHooks = {
  /** The system texts of a model call. */
  "system.texts"?(call: ModelCall, output: { system: string[] }): void | Promise<void>;
  /** The messages of a model call, with the bytes of their files. Changes are not stored. */
  "message.items"?(call: ModelCall, output: { messages: ChatMessage[] }): Promise<void>;
  /** A tool as the model is going to be offered it. The engine doesn't say which model. */
  "tool.describe"?(
    call: { tool: string },
    output: { description: string; parameters: Record<string, unknown> },
  ): void;
  /** Headers of a model call. */
  "model.headers"?(call: ModelCall, output: { headers: Record<string, string> }): void;
  /** The words of the browser's last page of a sign-in at an MCP server. The engine escapes them. */
  "oauth.page"?(
    call: { server: string; error?: string },
    output: { title: string; text: string },
  ): Promise<void>;
  tools?: Record<string, PluginTool>;
  "tool.execute.before"?: BeforeToolCall;
  /** After a call that succeeded, before the model reads its result. */
  "tool.execute.answer"?(
    call: { tool: string; sessionID: string; args: unknown },
    output: { text: string; metadata?: Record<string, unknown> },
  ): void | Promise<void>;
  /** Every event of the engine, also about other folders' chats. It doesn't wait for the listener. */
  event?(call: { event: EngineEvent }): void | Promise<void>;
  /** Variables laid over the environment of a shell command. */
  "shell.env"?(call: unknown, output: { env: Record<string, string> }): Promise<void>;
};

/** The engine treats every export of a plugin's file as a plugin. */
export type EnginePlugin = (input: PluginInput) => Promise<EngineHooks>;
