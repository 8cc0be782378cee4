import { z } from "zod";
import type { Tool, ToolContext, ToolResult } from "../tool.ts";

/** A tool that settles its arguments before any hook or rule sees them. */
export type CheckedTool = Tool & {
  /** The arguments as the tool takes them, or an error whose message the model can act on. */
  check(args: Record<string, unknown>): Record<string, unknown>;
};

type Definition<Input extends z.ZodObject> = {
  name: string;
  description: string;
  input: Input;
  run(args: z.infer<Input>, context: ToolContext): Promise<ToolResult>;
};

/** Some tools are defined anew for every model call, always with the same input. */
const schemas = new WeakMap<z.ZodObject, Tool["parameters"]>();

function parametersOf(input: z.ZodObject) {
  const { $schema, ...parameters } = schemas.get(input) ?? z.toJSONSchema(input, { io: "input" });
  schemas.set(input, parameters);
  return parameters;
}

export function defineTool<Input extends z.ZodObject>(tool: Definition<Input>): CheckedTool {
  const check = (args: unknown) => checkArguments(tool.name, tool.input, args);
  return {
    name: tool.name,
    description: tool.description,
    parameters: parametersOf(tool.input),
    check,
    run: async (args, context) => tool.run(check(args), context),
  };
}

export function checkArguments<Input extends z.ZodType>(
  tool: string,
  input: Input,
  args: unknown,
): z.infer<Input> {
  const read = input.safeParse(args);
  if (read.success) return read.data;
  const faults = read.error.issues.map((issue) => {
    const place = issue.path.join(".");
    return place ? `${place}: ${issue.message}` : issue.message;
  });
  throw new Error(
    `The arguments of ${tool} don't fit: ${faults.join("; ")}. Call it again with arguments that do.`,
  );
}
