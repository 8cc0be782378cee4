import assert from "node:assert/strict";
import { test } from "node:test";
import { redactConfigSecrets, redactConfigSecretsDeep, redactMcpConfig } from "./secret-masking.ts";

const masked = "<redacted>";

test("an MCP entry keeps its names and how it is reached, and says what was masked", () => {
  const entry = {
    type: "remote",
    url: "https://rail.example",
    command: ["run", "--token", "x"],
    headers: { Authorization: "{env:TOKEN}", "X-Number": 7 },
    env: ["NAME"],
    environment: { TOKEN: "x" },
    oauth: { clientId: "me", clientSecret: "x", scope: "all" },
  };
  const before = structuredClone(entry);
  assert.deepEqual(redactMcpConfig(entry), {
    config: {
      ...entry,
      headers: { Authorization: masked, "X-Number": masked },
      environment: { TOKEN: masked },
      oauth: { clientId: "me", clientSecret: masked, scope: "all" },
    },
    redactedKeys: [
      "headers.Authorization",
      "headers.X-Number",
      "environment.TOKEN",
      "oauth.clientSecret",
    ],
  });
  assert.deepEqual(entry, before);
  assert.deepEqual(redactMcpConfig({ oauth: false }).config, { oauth: false });
});

// What the light mask leaves of each; where the deep one leaves less, that too.
for (const { config, light, deep = light } of [
  {
    config: { provider: { own: { options: { apiKey: "x", baseURL: "https://m.example" } } } },
    light: { provider: { own: { options: { apiKey: masked, baseURL: "https://m.example" } } } },
  },
  {
    config: { provider: { own: { options: { apiKey: "{env:KEY}", token: "Bearer {env:KEY}" } } } },
    light: { provider: { own: { options: { apiKey: "{env:KEY}", token: masked } } } },
  },
  {
    config: { provider: { own: { options: { keySize: 7, headers: { "x-id": "{file:id}" } } } } },
    light: { provider: { own: { options: { keySize: 7, headers: { "x-id": masked } } } } },
  },
  {
    config: { provider: { own: { options: { headers: ["x"] } }, odd: 7 } },
    light: { provider: { own: { options: { headers: ["x"] } }, odd: 7 } },
    deep: { provider: { own: { options: { headers: [masked] } }, odd: 7 } },
  },
  {
    config: { mcp: { own: { headers: { a: "{env:A}" } }, odd: "x" } },
    light: { mcp: { own: { headers: { a: masked } }, odd: "x" } },
  },
  {
    config: { command: { deploy: { template: "curl -H x", description: "Deploys" } } },
    light: { command: { deploy: { template: "curl -H x", description: "Deploys" } } },
    deep: { command: { deploy: { template: masked, description: "Deploys" } } },
  },
  {
    config: { permission: { read: { "*.key": "deny" }, secrets: "ask" } },
    light: { permission: { read: { "*.key": "deny" }, secrets: "ask" } },
  },
  {
    config: { plugin: ["a-token-plugin", ["b", { url: "x", on: true, id: "{env:B}" }]] },
    light: { plugin: ["a-token-plugin", ["b", { url: "x", on: true, id: "{env:B}" }]] },
    deep: { plugin: ["a-token-plugin", ["b", { url: masked, on: true, id: "{env:B}" }]] },
  },
  {
    config: { lsp: { ENV: { A: { b: ["x", 7] } }, credentials: { user: "me" }, tokens: ["x"] } },
    light: { lsp: { ENV: { A: { b: ["x", 7] } }, credentials: { user: "me" }, tokens: ["x"] } },
    deep: {
      lsp: { ENV: { A: { b: [masked, 7] } }, credentials: { user: "me" }, tokens: [masked] },
    },
  },
]) {
  test(`the secrets of ${JSON.stringify(config)} are masked`, () => {
    assert.deepEqual(redactConfigSecrets(config), light);
    assert.deepEqual(redactConfigSecretsDeep(config), deep);
  });
}
