#!/usr/bin/env node
// Stands in for the native macOS computer-use helper: it answers the helper's four command lines,
// but sees and operates nothing. COMPUTER_USE_STAND_IN_GRANTED=1 makes it report both permissions,
// and COMPUTER_USE_STAND_IN_APPS names the applications it reports, separated by commas.
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";

const isGranted = process.env["COMPUTER_USE_STAND_IN_GRANTED"] === "1";
const permissions = { ok: isGranted, accessibility: isGranted, screenRecording: isGranted };
const running = { ok: true, apps: process.env["COMPUTER_USE_STAND_IN_APPS"]?.split(",") ?? [] };

switch (process.argv[2]) {
  case "--check":
    console.log(JSON.stringify(permissions));
    break;
  case "--list-apps":
    console.log(JSON.stringify(running));
    break;
  case "mcp":
    await serveMcp();
    break;
  case undefined:
    console.log("The stand-in has no setup window. Set COMPUTER_USE_STAND_IN_GRANTED=1 instead.");
    break;
  default:
    console.error("Usage: computer-use.ts [--check | --list-apps | mcp]");
    process.exitCode = 2;
}

async function serveMcp() {
  const server = new McpServer({ name: "computer-use-stand-in", version: "0.1.0" });
  const offer = (name: string, description: string, answer: object) =>
    server.registerTool(name, { description }, () => ({
      content: [{ type: "text", text: JSON.stringify(answer) }],
    }));
  offer("check_permissions", "The permissions that the stand-in was told to report.", permissions);
  offer("list_apps", "The applications that the stand-in was told to report.", running);
  await server.connect(new StdioServerTransport());
}
