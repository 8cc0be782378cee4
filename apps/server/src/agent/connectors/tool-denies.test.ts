import assert from "node:assert/strict";
import { test } from "node:test";
import { type DenyQuestion, diagnoseMcpToolDeniesFromConfigs } from "./tool-denies.ts";

const RAIL = ["brivane-cloud_search_capabilities", "execute_capability"];

const cases: { says: string; asked: DenyQuestion; denies: string[] }[] = [
  {
    says: "an older list of tools takes a server's tools away",
    asked: { name: "github", globalConfig: { tools: { github: false, deny: ["git*", 7] } } },
    denies: ["config.global tools.deny git* github", "config.global tools github github"],
  },
  {
    says: "a denial of everything is one of each of the rail's tools",
    asked: { name: "brivane-cloud", globalConfig: { permission: "deny" } },
    denies: RAIL.map((id) => `config.global permission * ${id}`),
  },
  {
    says: "a tool can be named by its server, in any form",
    asked: {
      name: "github",
      toolIds: ["github_search"],
      globalConfig: {
        permission: {
          "mcp.github.*": "deny",
          "mcp:github:search": { enabled: false },
          bash: "deny",
        },
        permissions: [
          { action: "deny", pattern: "github_*" },
          { effect: "deny", permission: "tool.github_search" },
          { action: "allow", effect: "deny", pattern: "*" },
          { action: "deny" },
        ],
      },
    },
    denies: [
      "config.global permission mcp.github.* github_search",
      "config.global permission mcp:github:search github_search",
      "config.global permissions github_* github_search",
      "config.global permissions tool.github_search github_search",
    ],
  },
  {
    says: "a rule about all tools covers each, and its parts are read too",
    asked: {
      name: "a",
      globalConfig: { permission: { tools: "deny", tool: { a: "deny", b: "deny" } } },
    },
    denies: ["config.global permission tools a", "config.global permission a a"],
  },
  {
    says: "a folder's own allowance stands against the member's denial of that tool alone",
    asked: {
      name: "a",
      toolIds: ["a_x", "a_y"],
      projectConfig: { tools: { a_x: true } },
      globalConfig: { tools: { "a_*": false } },
    },
    denies: ["config.global tools a_* a_y"],
  },
  {
    says: "a secret in a rule's key isn't shown",
    asked: {
      name: "a",
      globalConfig: { permission: [{ action: "deny", pattern: "{a,token=hunter2}" }] },
    },
    denies: ["config.global permission {a,token=<redacted> a"],
  },
];

for (const { says, asked, denies } of cases) {
  test(says, () => {
    const found = diagnoseMcpToolDeniesFromConfigs(asked);
    assert.deepEqual(
      found.map(({ source, style, pattern, matched }) =>
        [source, style, pattern, matched].join(" "),
      ),
      denies,
    );
  });
}
