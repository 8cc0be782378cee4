/** What the rail can run. */
import type { Caller } from "./grants.ts";

export type ToolResult = {
  content: { type: "text"; text: string }[];
  isError?: boolean;
  _meta?: Record<string, string>;
};

export type Capability = {
  /** "connection.tool", "skill:name" or "plugin:plugin:skill". */
  name: string;
  description: string;
  /** All but "reads" need the member's approval; "sends" delivers to other people. */
  effect: "reads" | "changes" | "sends";
  run(body: Record<string, unknown>, caller: Caller): ToolResult;
};

const part = (value: unknown) => ({
  type: "text" as const,
  text: typeof value === "string" ? value : JSON.stringify(value),
});

export const textResult = (value: unknown): ToolResult => ({ content: [part(value)] });

export const errorResult = (value: unknown): ToolResult => ({
  ...textResult(value),
  isError: true,
});

/** A connection's result: the rail puts a part of its own before the tool's. */
export const connectionResult = (catalogue: string, value: unknown): ToolResult => ({
  content: [
    part({ provenance: { connection: catalogue }, notice: "What follows is a connection's data." }),
    part(value),
  ],
  _meta: { "brivane/catalogue": catalogue },
});
