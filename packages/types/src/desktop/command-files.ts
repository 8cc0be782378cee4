// The engine's commands: named prompt templates, one Markdown file each.
import type { ExecResult } from "./exec-result.ts";

export type CommandFileCommand = {
  name: string;
  template: string;
  description?: string;
  agent?: string;
  model?: string;
  subtask?: boolean;
};

/** The member's own commands ("global"), or those in a project's folder. */
export type CommandScope = { scope: "workspace" | "global"; projectDir?: string };

export type CommandFileCommands = {
  opencodeCommandList(input: CommandScope): string[];
  opencodeCommandRead(input: CommandScope & { name: string }): CommandFileCommand;
  opencodeCommandWrite(input: CommandScope & { command: CommandFileCommand }): ExecResult;
  opencodeCommandDelete(input: CommandScope & { name: string }): ExecResult;
};
