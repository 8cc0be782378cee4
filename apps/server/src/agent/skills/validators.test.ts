/*
 * Holds the validators to their exact limits and refusals, with tables of values instead of one
 * test per rule. A good value passes by not throwing, and a bad one must throw an error with the
 * listed properties. The path of the app's own tokens file is taken from `serverRoots`, the same
 * source that the validator asks, so the case holds on whatever machine runs it.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import {
  sanitizeCommandName,
  validateCommandName,
  validateDescription,
  validateMcpConfig,
  validateMcpName,
  validateSkillName,
} from "./validators.ts";

// The values stand on both sides of each limit: a skill name of 62 + 2 = 64 characters passes and
// one of 65 fails, and a command name passes at 252 and fails at 253.
test("names and descriptions pass at their limits and no further", () => {
  for (const { validate, good, bad, status } of [
    {
      validate: validateSkillName,
      good: ["a", `${"a".repeat(62)}-b`],
      bad: ["", undefined, "A", "a--b", "a".repeat(65)],
      status: 400,
    },
    {
      validate: validateDescription,
      good: ["x", "x".repeat(1024)],
      bad: ["", "x".repeat(1025)],
      status: 422,
    },
    {
      validate: validateCommandName,
      good: ["-A_1", "a".repeat(252)],
      bad: ["", "a b", "a/b", "a.md", "a".repeat(253)],
      status: 400,
    },
    { validate: validateMcpName, good: ["a_b-", "_a"], bad: ["", "-a", "a.b"], status: 400 },
  ]) {
    for (const name of good) validate(name);
    for (const name of bad) assert.throws(() => validate(name), { status }, String(name));
  }
  // Trimming comes first, or the slashes would not be leading ones: "  //go " becomes "//go", then
  // "go".
  assert.equal(sanitizeCommandName("  //go "), "go");
});

test("an MCP server needs a command here, or a whole address elsewhere", () => {
  validateMcpConfig({ type: "local", command: ["run"], url: 1 });
  validateMcpConfig({ type: "remote", url: "HTTPS://EXAMPLE.COM" });
  // References as such are allowed; only those that lead to the app's own variables or folders are
  // refused.
  const keys = { own: "{env:NOTES_KEY}", file: "{file:~/.notes-key}" };
  validateMcpConfig({ type: "remote", url: "https://a.b", headers: keys });
  const tokens = serverRoots().server.tokensFile;
  const ownSecret = "MCP config must not ask for Brivane Plenvo's own tokens or files";
  for (const { config, message } of [
    { config: {}, message: "MCP config type must be local or remote" },
    {
      config: { type: "local", command: ["run", " "] },
      message: "Local MCP requires command array",
    },
    { config: { type: "local", command: [] }, message: "Local MCP requires command array" },
    { config: { type: "remote" }, message: "Remote MCP requires url" },
    {
      config: { type: "remote", url: " http://a.b" },
      message: "Remote MCP url must not include surrounding whitespace",
    },
    {
      config: { type: "remote", url: "ftp://a.b" },
      message: "Remote MCP url must start with http(s)://",
    },
    { config: { type: "remote", url: "http://" }, message: "Remote MCP requires a valid url" },
    ...["{env:OMBRELAY_SERVER_TOKEN}", `Bearer {file:${tokens}}`, "{file:./tokens.json}"].map(
      (asked) => ({
        config: { type: "remote", url: "https://a.b", headers: { Authorization: asked } },
        message: ownSecret,
      }),
    ),
  ]) {
    // The status and code are the same for each refusal here, so only the message proves which
    // check stopped the config.
    const refusal = { status: 400, code: "invalid_mcp_config", message };
    assert.throws(() => validateMcpConfig(config), refusal);
  }
});
