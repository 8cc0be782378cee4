import assert from "node:assert/strict";
import test from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { validateMcpConfig, validateMcpName } from "./entry-rules.ts";

test("an MCP server's name can be a key of the engine's", () => {
  for (const name of ["a_b-", "_a"]) validateMcpName(name);
  for (const name of ["", "-a", "a.b"]) {
    assert.throws(() => validateMcpName(name), { status: 400 }, name);
  }
});

test("an MCP server needs a command here, or a whole address elsewhere", () => {
  validateMcpConfig({ type: "local", command: ["run"], url: 1 });
  validateMcpConfig({ type: "remote", url: "HTTPS://EXAMPLE.COM" });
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
    const refusal = { status: 400, code: "invalid_mcp_config", message };
    assert.throws(() => validateMcpConfig(config), refusal);
  }
});
