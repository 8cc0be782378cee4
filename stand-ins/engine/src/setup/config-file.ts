/** Reads the configuration file. References in it stay as written until a value is used. */
import { readFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { Failure, messageOf } from "../http/failure.ts";
import type { McpConfig } from "../mcp/connections.ts";
import type { Environment } from "./places.ts";

export type AgentConfig = {
  disable?: boolean;
  mode?: "primary" | "subagent" | "all";
  description?: string;
  prompt?: string;
  model?: string;
  temperature?: number;
  top_p?: number;
  /** Model calls of one turn. */
  steps?: number;
  /**
   * Unchecked at this point; `rulesOf` turns it into rules when the agents are read.
   */
  permission?: unknown;
  tools?: Record<string, boolean>;
};
export type CommandConfig = {
  template: string;
  description?: string;
  agent?: string;
  model?: string;
  subtask?: boolean;
};
export type ModelConfig = {
  name?: string;
  limit?: { context?: number; output?: number };
  tool_call?: boolean;
  [more: string]: unknown;
};
export type ProviderConfig = {
  name?: string;
  npm?: string;
  options?: { baseURL?: string; apiKey?: string; headers?: Record<string, string> };
  models?: Record<string, ModelConfig>;
};
export type Config = {
  default_agent?: string;
  model?: string;
  agent?: Record<string, AgentConfig>;
  command?: Record<string, CommandConfig>;
  /**
   * A plugin's name or path, alone or as the first item of a list that goes on with its options.
   */
  plugin?: (string | [string, ...unknown[]])[];
  provider?: Record<string, ProviderConfig>;
  enabled_providers?: string[];
  disabled_providers?: string[];
  mcp?: Record<string, McpConfig>;
  instructions?: string[];
  permission?: unknown;
  experimental?: { continue_loop_on_deny?: boolean };
  /**
   * Keys not named above are kept as well, so copies made by spreading still carry them.
   */
  [more: string]: unknown;
};

export async function readConfigFile(file: string | undefined): Promise<Config> {
  // Naming no file is valid and gives an empty configuration. A file that is named but missing
  // fails below.
  if (!file) return {};
  try {
    const config = JSON.parse(await readFile(file, "utf8"));
    // Only the outermost shape is checked. The fields keep whatever types the file gave them,
    // despite the declared return type.
    if (typeof config === "object" && config && !Array.isArray(config)) return config;
    // Thrown inside the `try` so that the `catch` wraps it like a read or syntax error, with the
    // file's name in the message.
    throw new Error("it holds no JSON object");
  } catch (error) {
    const message = `The configuration file ${file} can't be read: ${messageOf(error)}`;
    throw new Failure(500, "ConfigError", message, { cause: error });
  }
}

/** The value with each `{env:NAME}` and `{file:PATH}` replaced by what it names. */
export async function withReferences<Value>(
  value: Value,
  environment: Environment,
  configFile: string | undefined,
): Promise<Value> {
  const again = (part: unknown) => withReferences(part, environment, configFile);
  if (typeof value === "string") {
    // One pass: what a reference brings in is never read for further references.
    const pieces = value.split(/\{(env|file):([^}]+)\}/);
    // Relative paths in `{file:...}` start from the configuration file's folder, or the working
    // folder when there is no such file; absolute ones stay as they are.
    const folder = configFile ? dirname(configFile) : process.cwd();
    // Splitting on two groups repeats text, kind, name: "a{env:X}b" gives "a", "env", "X", "b".
    // Places 0 and 3 are kept, 1 is dropped and 2 is replaced.
    const read = pieces.map((piece, at) => {
      if (at % 3 === 0) return piece;
      if (at % 3 === 1) return "";
      // An unset variable becomes an empty string, whereas an unreadable file rejects the whole
      // call.
      if (pieces[at - 1] === "env") return environment[piece] ?? "";
      return readFile(resolve(folder, piece), "utf8").then((text) => text.trim());
    });
    return (await Promise.all(read)).join("") as Value;
  }
  if (Array.isArray(value)) return (await Promise.all(value.map(again))) as Value;
  if (typeof value !== "object" || value === null) return value;
  // Only values are searched for references; keys stay as written.
  const entries = Object.entries(value).map(async ([key, part]) => [key, await again(part)]);
  return Object.fromEntries(await Promise.all(entries));
}
