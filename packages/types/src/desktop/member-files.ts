// The files through which the member instructs and configures the agent.
import type { ExecResult } from "./exec-result.ts";

export type Instructions = { path: string; content: string; exists: boolean };

export type InstructionCommands = {
  readCustomInstructions(): Instructions;
  writeCustomInstructions(content: string): ExecResult;
  readProjectInstructions(folder: string): Instructions;
  writeProjectInstructions(folder: string, content: string): ExecResult;
};

export type EngineConfigScope = "project" | "global";
export type EngineConfigFile = { path: string; exists: boolean; content?: string };

export type EngineConfigCommands = {
  readOpencodeConfig(scope: EngineConfigScope, projectDir?: string): EngineConfigFile;
  /** The scope "project" is always refused. */
  writeOpencodeConfig(scope: EngineConfigScope, projectDir: string, content: string): ExecResult;
};
