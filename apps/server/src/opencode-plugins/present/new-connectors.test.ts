/*
 * Sends the same tool call through the hook twice, before and after a connector appears in a fake
 * engine's list, while the permission rules stay empty.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createNewConnectors } from "./new-connectors.ts";
import { connectorNotReadyRefusal } from "./refusals.ts";
import { readToolCall } from "./tool-calls.ts";

test("until the engine asks about a new connector, it can't pass as the app's browser either", async () => {
  const answers: Record<string, object> = { "/config": { permission: {} }, "/mcp": {} };
  const client = { call: async (_: string, path: string) => ({ data: answers[path] }) };
  const { beforeCall } = createNewConnectors({ client });
  const call = await readToolCall({ tool: "web_open", args: {} }, "/", { home: "/", env: {} });
  const open = async () => beforeCall?.(call);
  await open();
  // The connector list is read on each call, so this change alone turns the passing call into a
  // refused one.
  answers["/mcp"] = { web: { status: "connected" } };
  await assert.rejects(open, { message: connectorNotReadyRefusal("web") });
});
