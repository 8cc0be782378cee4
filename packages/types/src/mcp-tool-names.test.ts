/*
 * Checks which added server, if any, owns a tool key, and how a tool's name is turned into part of
 * one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { engineToolName, isAddedServerTool, splitEngineToolKey } from "./mcp-tool-names.ts";

// No owner is found for a built-in name such as web_open, for two candidates, or with nothing
// after the underscore.
for (const { key, servers, owner } of [
  { key: "github_get_file", servers: ["github"], owner: { server: "github", tool: "get_file" } },
  { key: "a_b_x", servers: ["a", "a_b"], owner: null },
  { key: "external_directory", servers: ["external"], owner: null },
  { key: "github_", servers: ["github"], owner: null },
  { key: "web_open", servers: ["github", "web"], owner: null },
  { key: "execute_locked_capability", servers: ["execute"], owner: null },
  { key: "brivane-cloud_search_capabilities", servers: ["brivane-cloud"], owner: null },
]) {
  test(`${key} is ${owner ? `a tool of ${owner.server}` : `no tool of ${servers}`}`, () => {
    assert.deepEqual(splitEngineToolKey(key, servers), owner);
    assert.equal(isAddedServerTool(key, servers), owner !== null);
  });
}

test("a tool's name keeps its length in its key, so that it can be told apart", () => {
  // The emoji is two UTF-16 units, so it leaves two of the five underscores at the end.
  assert.equal(engineToolName("get.file é/😀"), "get_file_____");
});
