/*
 * Feeds small configurations straight to `toolDeniesIn`, so no configuration file is read, and
 * compares the denials it returns with expected lines. Each denial is flattened to its source,
 * style, pattern and matched tool id, joined by spaces. The comparison is strict: a missing, extra
 * or reordered denial fails the case.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { toolDeniesIn } from "./tool-denies.ts";

/**
 * Spelled out instead of imported, so a change to the default ids for the rail fails a case here.
 */
const RAIL = ["brivane-cloud_search_capabilities", "execute_capability"];

/**
 * Without `toolIds` the default applies: the rail's two tools for the rail, otherwise the server's
 * own name as the only id.
 */
type Asked = { name: string; toolIds?: string[]; config: Record<string, unknown> };

/**
 * Expected lines follow the order of `rulesOf`: `tools.deny`, `tools`, `permission`,
 * `permissions`. Rules that must yield nothing are mixed in: `bash` names another tool, "allow" in
 * `action` outranks "deny" in `effect`, and a rule without a pattern is skipped.
 */
const cases: { says: string; asked: Asked; denies: string[] }[] = [
  {
    says: "an older list of tools takes a server's tools away",
    asked: { name: "github", config: { tools: { github: false, deny: ["git*", 7] } } },
    denies: ["config.global tools.deny git* github", "config.global tools github github"],
  },
  {
    says: "a denial of everything is one of each of the rail's tools",
    asked: { name: "brivane-cloud", config: { permission: "deny" } },
    denies: RAIL.map((id) => `config.global permission * ${id}`),
  },
  {
    says: "a tool can be named by its server, in any form",
    asked: {
      name: "github",
      toolIds: ["github_search"],
      config: {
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
      config: { permission: { tools: "deny", tool: { a: "deny", b: "deny" } } },
    },
    denies: ["config.global permission tools a", "config.global permission a a"],
  },
  {
    says: "a secret in a rule's key isn't shown",
    asked: {
      name: "a",
      config: { permission: [{ action: "deny", pattern: "{a,token=hunter2}" }] },
    },
    denies: ["config.global permission {a,token=<redacted> a"],
  },
];

for (const { says, asked, denies } of cases) {
  test(says, () => {
    const found = toolDeniesIn(asked.config, asked.name, asked.toolIds);
    assert.deepEqual(
      found.map(({ source, style, pattern, matched }) =>
        [source, style, pattern, matched].join(" "),
      ),
      denies,
    );
  });
}
