/*
 * Runs the guard from createStricterRules against a stub engine client, so no engine is needed.
 * The stub's answers are the rules already loaded, while a temporary JSON file named by
 * OPENCODE_CONFIG holds the newer ones. Each test builds one guard and calls it again and again,
 * changing the stub's answers, the file or the chat's folders in between, so the order of the
 * steps matters.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { readChatReach } from "../folder-guards/chat-reach.ts";
import { connectorNotReadyRefusal } from "../folder-guards/refusals.ts";
import { readToolCall } from "../folder-guards/tool-calls.ts";
import { createStricterRules } from "./stricter-rules.ts";

/** As of a chat that was given these folders. */
const reachOf = async (...added: string[]) => ({ ...(await readChatReach(undefined, {})), added });

test("until the engine asks about a new connector, it can't pass as the app's browser either", async () => {
  // With no rule at all for "web_open", the guard goes on to ask "/mcp" which connectors exist.
  // The stub looks up its answer at each call, so changing this object later changes what the
  // guard sees.
  const answers: Record<string, object> = { "/config": { permission: {} }, "/mcp": {} };
  const client = { call: async (_: string, path: string) => ({ data: answers[path] }) };
  const needs = { client, env: {}, directory: "/", reachOf: () => reachOf() };
  const { beforeCall } = createStricterRules(needs);
  const call = await readToolCall({ tool: "web_open", args: {} }, "/", { home: "/", env: {} });
  const open = async () => beforeCall?.(call);
  await open();
  answers["/mcp"] = { web: { status: "connected" } };
  await assert.rejects(open, { message: connectorNotReadyRefusal("web") });
});

test("a tool or folder that was taken back is closed to the turn at work, and a new one isn't opened", async (t) => {
  const folder = await temporaryFolder(t);
  const file = join(folder, "engine.json");
  const open = join(folder, "open");
  const shared = join(folder, "shared");
  // The guard goes by the last rule that matches, so the wildcard stands before the two exact
  // names. Only "notes_list" is left to it.
  const permission = {
    "notes_*": "ask",
    notes_read: "allow",
    notes_write: "allow",
    external_directory: { [`${shared}/*`]: "allow", [`${open}/*`]: "allow" },
  };
  const client = { call: async () => ({ data: { permission } }) };
  let given: string[] = [];
  const { beforeCall } = createStricterRules({
    client,
    env: { OPENCODE_CONFIG: file },
    directory: "/",
    reachOf: () => reachOf(...given),
  });
  const refused = async (tool: string, filePath?: string) => {
    const call = await readToolCall({ tool, args: { filePath } }, "/", { home: "/", env: {} });
    const calling = Promise.resolve(beforeCall?.(call));
    return calling.then(
      () => false,
      () => true,
    );
  };
  const outcome = async () => [
    await refused("notes_read"),
    await refused("notes_write"),
    await refused("notes_list"),
    await refused("read", join(shared, "sub", "a.txt")),
    await refused("read", join(open, "a.txt")),
  ];
  // The file doesn't exist yet, so there is nothing to compare with.
  assert.deepEqual(await outcome(), [false, false, false, false, false], "no newer rules");
  await writeFile(file, JSON.stringify({ permission }));
  assert.deepEqual(await outcome(), [false, false, false, false, false]);
  // Without its own rule, "notes_read" falls back to "notes_*" and goes from "allow" to "ask",
  // which counts as stricter.
  const { notes_read: _, ...rest } = permission;
  const stricter = {
    ...rest,
    notes_write: "deny",
    notes_list: "allow",
    external_directory: { [`${open}/*`]: "allow" },
  };
  await writeFile(file, JSON.stringify({ permission: stricter }));
  // "notes_list" went from "ask" to "allow". The guard only ever refuses, so it lets this call
  // through and grants nothing.
  assert.deepEqual(await outcome(), [true, true, false, true, false]);
  given = [shared];
  assert.equal(await refused("read", join(shared, "a.txt")), false, "the chat's own all the same");
});
