/** Wraps an MCP server's tool as a tool of the engine. */
import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import {
  type CallToolResult,
  CallToolResultSchema,
  type Tool as McpTool,
} from "@modelcontextprotocol/sdk/types.js";
import type { Tool, ToolResult } from "../tool.ts";

/** The server's name and the tool's, with "_" for each character that a tool name can't hold. */
const toolKey = (server: string, tool: string) =>
  `${server}_${tool}`.replace(/[^a-zA-Z0-9_-]/g, "_");

/**
 * The engine knows the tool by the combined name, while the server is called with the tool's own
 * name.
 */
export function toolOfServer(server: string, tool: McpTool, client: Client, limitMs: number): Tool {
  const name = toolKey(server, tool.name);
  return {
    name,
    description: tool.description ?? "",
    parameters: tool.inputSchema,
    async run(args, context) {
      // Asked before anything is sent: when the question is rejected, the server hears nothing of
      // the call.
      await context.ask({
        permission: name,
        patterns: ["*"],
        always: ["*"],
        metadata: { server, tool: tool.name },
      });
      // Ends early when the turn is aborted, or after the server's limit for one response.
      const answer = await client.request(
        { method: "tools/call", params: { name: tool.name, arguments: args } },
        CallToolResultSchema,
        { signal: context.abort, timeout: limitMs },
      );
      const result = resultOf(answer, tool.title ?? tool.name);
      // A failure that the server reports arrives as a normal answer. Throwing makes it a failed
      // call, with the answer's text as the message.
      if (answer.isError) throw new Error(result.output || `${tool.name} failed without a reason.`);
      return result;
    },
  };
}

/**
 * Sorts the answer into text and files. Text parts are joined by a blank line, so "a" and "b" give
 * "a\n\nb"; a link becomes a line of text with its name and address.
 */
export function resultOf(answer: CallToolResult, title: string): ToolResult {
  const texts: string[] = [];
  const attachments: NonNullable<ToolResult["attachments"]> = [];
  // The data comes as base64 already and goes into the URL unchanged.
  const attach = (mime: string, data: string, filename?: string) =>
    attachments.push({ type: "file", mime, url: `data:${mime};base64,${data}`, filename });
  for (const item of answer.content) {
    if (item.type === "text") texts.push(item.text);
    else if (item.type === "resource_link") texts.push(`${item.name}: ${item.uri}`);
    else if (item.type !== "resource") attach(item.mimeType, item.data);
    else if ("text" in item.resource) texts.push(item.resource.text);
    else {
      // An embedded binary resource may lack a type, and its address serves as the file name.
      const { mimeType = "application/octet-stream", blob, uri } = item.resource;
      attach(mimeType, blob, uri);
    }
  }
  // Used just when there is no content, since a server may send the same result in both forms.
  if (answer.content.length === 0 && answer.structuredContent) {
    texts.push(JSON.stringify(answer.structuredContent));
  }
  return { title, output: texts.join("\n\n"), attachments };
}
