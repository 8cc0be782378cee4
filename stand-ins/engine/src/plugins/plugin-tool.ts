/** Makes a tool of the engine from one that a plugin offers. */
import { z } from "zod";
import type { ToolResult } from "../tool.ts";
import { type CheckedTool, checkArguments } from "../tools/define.ts";
import type { PluginTool } from "./hooks.ts";

export function toolOfPlugin(name: string, tool: PluginTool, worktree: string): CheckedTool {
  const input = schemaOf(tool.args);
  const check = (args: unknown) => checkArguments(name, input, args) as Record<string, unknown>;
  return {
    name,
    description: tool.description,
    // `$schema` stays: taking it out is left to the `tool.describe` hook.
    parameters: z.toJSONSchema(input, { io: "input", unrepresentable: "any" }),
    check,
    async run(args, context) {
      let kept: Record<string, unknown> = {};
      const answer = await tool.execute(check(args), {
        ...context,
        worktree,
        metadata(data) {
          kept = { ...kept, ...data };
          context.metadata({ metadata: kept });
        },
      });
      const { text, ...others } = typeof answer === "string" ? { text: answer } : answer;
      const result: ToolResult = { title: "", output: text, ...others };
      return { ...result, metadata: { ...kept, ...result.metadata } };
    },
  };
}

/** Plugins bring their own copy of zod, so a schema is recognised by its methods. */
function schemaOf(args: PluginTool["args"] = {}): z.ZodType {
  const isWhole = "safeParse" in args && typeof args.safeParse === "function";
  return isWhole ? (args as z.ZodType) : z.object(args as Record<string, z.ZodType>);
}
