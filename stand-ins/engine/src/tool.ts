/** What a running tool is told, and what it may ask of its run. */
export type ToolContext = {
  sessionID: string;
  messageID: string;
  callID: string;
  /** The agent's name. */
  agent: string;
  /** The folder the session works in. */
  directory: string;
  abort: AbortSignal;
  /** Passes, waits for the member's answer, or throws the refusal, as the permission rules say. */
  ask(request: {
    permission: string;
    patterns: string[];
    /** The patterns that an "always" answer allows from now on. */
    always?: string[];
    metadata?: Record<string, unknown>;
  }): Promise<void>;
  /** Shows progress on the tool's part while it runs. */
  metadata(update: { title?: string; metadata?: Record<string, unknown> }): void;
};

export type ToolResult = {
  title: string;
  output: string;
  metadata?: Record<string, unknown>;
  attachments?: { type: "file"; mime: string; url: string; filename?: string }[];
};

/** A tool as the model is offered it, whoever brought it: the engine, a plugin or an MCP server. */
export type Tool = {
  name: string;
  description: string;
  /** JSON Schema of the arguments. */
  parameters: Record<string, unknown>;
  /** Refuses arguments that don't fit, before anyone is asked for permission. */
  check?(args: Record<string, unknown>): Record<string, unknown>;
  run(args: Record<string, unknown>, context: ToolContext): Promise<ToolResult>;
};
