import assert from "node:assert/strict";
import { test } from "node:test";
import { pluginLabel } from "./plugin-specs.ts";
import {
  isAgentContextDiagnosticTextSafe,
  REDACTED,
  safeText,
  sanitizeAgentContextDiagnosticText,
} from "./safe-text.ts";

test("ordinary texts are kept as they are", () => {
  for (const text of [
    "brivane-cloud",
    "Ends at /mcp/agent.",
    "tools/list, this / that",
    "Visual Basic",
    "token:",
    "tokens: 5",
    "100% or 100%25",
    "Trädgård",
    "x".repeat(500),
    REDACTED,
  ]) {
    assert.ok(isAgentContextDiagnosticTextSafe(text), text);
    assert.equal(sanitizeAgentContextDiagnosticText(text), text);
  }
});

test("a secret, an address or a path is refused however it is disguised", () => {
  for (const text of [
    "see HTTPS://example.com",
    "Bearer abc",
    "b.e.a.r.e.r+abc",
    "API-key = abc",
    "to\u200bken=abc",
    "pass*word:abc",
    "ｔｏｋｅｎ=abc",
    "%74oken%3Dabc",
    "%zz %74oken=abc",
    "eyJhbGc.e30.c2ln",
    "zqt_abc",
    "AKIAIOSFODNN7EXAMPLE",
    "zq_mcp_at_abc",
    "sk-abc",
    "ghp_abc",
    "github_pat_abc",
    "xoxb-abc",
    "in /home/ada",
    "(C:\\Users)",
    "\\\\server\\share",
    "~/notes",
    "/mcp/agent/x",
    "/mcp/agents",
    "a／b",
    "a%252Fb",
    "%FF",
    `%${"25".repeat(12)}41`,
    "x".repeat(501),
  ]) {
    assert.ok(!isAgentContextDiagnosticTextSafe(text), text);
    assert.equal(sanitizeAgentContextDiagnosticText(text), REDACTED, text);
  }
});

test("a text fitted to a field is still safe", () => {
  assert.ok(!isAgentContextDiagnosticTextSafe("notes\n"));
  assert.equal(safeText(" no\u200btes\n", 160), "notes");
  assert.equal(safeText("\u200b", 160, "unnamed"), "unnamed");
  assert.equal(safeText("at /mcp/agent", 10), REDACTED);
});

test("a plugin's label names neither its folder nor its address", () => {
  for (const [spec, label] of [
    ["@scope/name@1.2.3", "@scope/name"],
    ["name@latest", "name"],
    ["C:\\Users\\ada\\my.plugin.js", "my.plugin"],
    ["file:///home/ada/my%20plugin.ts", "my plugin"],
    ["https://ada:pw@example.com/a/b.js?key=1", "b"],
    ["https://ada:pw@example.com", REDACTED],
    ["mailto:ada@example.com", REDACTED],
    [" ", undefined],
  ] as const) {
    assert.equal(pluginLabel(spec), label);
  }
});
