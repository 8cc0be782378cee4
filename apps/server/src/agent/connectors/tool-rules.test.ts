/*
 * Checks the permission rules built from server names and the member's choices. Each case lists
 * the expected rules as pairs, since their order matters as much as their content: the last
 * matching rule decides.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { McpToolSettings } from "../../core/state/app-rows.ts";
import { mcpToolRules } from "./tool-rules.ts";

/**
 * Keys join server and tool, with "get.file" written as "get_file". Thus `bar_x` of "foo" becomes
 * `foo_bar_x`, which could also be `x` of "foo_bar", so the choice falls back to "ask". A key that
 * is a permission of the engine or a tool of the app gets no rule of its own: of the two blocked
 * tools of "web", only `web_search` is denied.
 */
const cases: {
  promise: string;
  servers: string[];
  settings?: McpToolSettings;
  rules: [string, string][];
}[] = [
  {
    promise: "a tool asks until the member decides, and a decision comes after every whole server",
    servers: ["a", "a-b"],
    settings: { a: { "get.file": "blocked" }, "a-b": { list: "always_allow" } },
    rules: [
      ["a_*", "ask"],
      ["a-b_*", "ask"],
      ["a_get_file", "deny"],
      ["a-b_list", "allow"],
    ],
  },
  {
    promise: "a choice for one tool never reaches a tool of another server",
    servers: ["foo", "foo_bar"],
    settings: { foo: { bar_x: "always_allow" } },
    rules: [
      ["foo_*", "ask"],
      ["foo_bar_*", "ask"],
      ["foo_bar_x", "ask"],
    ],
  },
  {
    promise: "a choice for one tool never reaches a tool whose name the engine writes the same",
    servers: ["files"],
    settings: { files: { "get.file": "blocked", get_file: "always_allow" } },
    rules: [
      ["files_*", "ask"],
      ["files_get_file", "ask"],
    ],
  },
  {
    promise: "no setting decides a permission of the engine or a tool of the app",
    servers: ["external", "External", "run", "execute", "web"],
    settings: {
      external: { directory: "always_allow" },
      External: { Directory: "always_allow" },
      run: { outside_sandbox: "always_allow", attached_file: "blocked" },
      execute: { locked_capability: "always_allow" },
      web: { open: "blocked", search: "blocked" },
    },
    rules: [
      ["external_*", "ask"],
      ["External_*", "ask"],
      ["run_*", "ask"],
      ["execute_*", "ask"],
      ["web_*", "ask"],
      ["web_search", "deny"],
    ],
  },
  {
    promise: "settings of servers that are gone or never asked about make no rule",
    servers: ["brivane-cloud", "ombrelay-ui"],
    settings: { "brivane-cloud": { search: "blocked" }, gone: { x: "blocked" } },
    rules: [],
  },
];

for (const { promise, servers, settings = {}, rules } of cases) {
  test(promise, () => {
    // deepEqual ignores the order of an object's keys, so the entries are compared as an array.
    assert.deepEqual(Object.entries(mcpToolRules(servers, settings)), rules);
  });
}
