// What the engine lets its plugins do: the hooks that the plugins here answer.
import type { BeforeToolCall } from "./present/tool-calls.ts";

type ModelCall = { sessionID?: string; agent: string; providerID: string; modelID: string };

export type EngineHooks = {
  /** The system texts of a model call. */
  "system.texts"?(call: ModelCall, output: { system: string[] }): void;
  /** A tool as the model is going to be offered it. The engine doesn't say which model. */
  "tool.describe"?(
    call: { tool: string },
    output: { description: string; parameters: Record<string, unknown> },
  ): void;
  /** Headers of a model call. */
  "model.headers"?(call: ModelCall, output: { headers: Record<string, string> }): void;
  "tool.execute.before"?: BeforeToolCall;
  /** Variables laid over the environment of a shell command. */
  "shell.env"?(call: unknown, output: { env: Record<string, string> }): Promise<void>;
};

/** The engine takes every export of a plugin's file for one of these. */
export type EnginePlugin = () => Promise<EngineHooks>;
