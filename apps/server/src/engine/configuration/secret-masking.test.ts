import assert from "node:assert/strict";
import { test } from "node:test";
import {
  redactConfigSecrets,
  redactConfigSecretsDeep,
  redactMcpConfig,
  withStoredSecrets,
} from "./secret-masking.ts";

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
      command: ["run", "--token", masked],
      headers: { Authorization: masked, "X-Number": masked },
      environment: { TOKEN: masked },
      oauth: { clientId: "me", clientSecret: masked, scope: "all" },
    },
    redactedKeys: [
      "headers.Authorization",
      "headers.X-Number",
      "environment.TOKEN",
      "oauth.clientSecret",
      "command",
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

test("a secret inside an argument is masked, and the rest of it shown", () => {
  for (const [argument, shown, flag = "-e"] of [
    ["Authorization: Bearer abc", `Authorization: ${masked}`],
    ["Authorization:Bearer abc", masked, "--header"],
    ["Cookie: id=abc", masked, "-H"],
    [`{"Authorization": "Bearer abc"}`, masked, "--headers"],
    ["--env=API_KEY=abc", `--env=API_KEY=${masked}`],
    ["--header=Authorization: Bearer abc", `--header=${masked}`],
    [`MCP_HEADERS={"Authorization": "Bearer abc"}`, `MCP_HEADERS=${masked}`],
    ["API_KEY=abc", `API_KEY=${masked}`],
    ["IMAP_PASS=abc", `IMAP_PASS=${masked}`],
    ["--smtp-pwd=abc", `--smtp-pwd=${masked}`],
    ["--pass-through=on", "--pass-through=on"],
    ["postgres://me:pw@db.example/tea", `postgres://me:${masked}@db.example/tea`],
    ["https://mcp.example/?api_key=abc&v=1", `https://mcp.example/?api_key=${masked}&v=1`],
    ["token-server:latest", "token-server:latest"],
    ["--keyboard=de", "--keyboard=de"],
    ["--keyboard-token=abc", `--keyboard-token=${masked}`],
    ["--key={env:KEY}", "--key={env:KEY}"],
  ]) {
    const entry = { command: ["run", flag, argument] };
    const { config } = redactMcpConfig(entry);
    assert.deepEqual(config, { command: ["run", flag, shown] });
    assert.deepEqual(withStoredSecrets({ own: config }, { own: entry }), { own: entry });
  }
});

test("keys in an address and among the arguments are masked, and kept when they come back", () => {
  const key = `sk-${"k".repeat(24)}`;
  const crm = {
    command: ["crm", "--api-key", "short", `--token=${key}`, key, "--max-tokens", "400"],
  };
  const wiki = { url: `https://me:pw@wiki.example/${key}?token=t&page=1` };
  const shown = [crm, wiki].map(redactMcpConfig);
  assert.deepEqual(shown, [
    {
      config: {
        command: ["crm", "--api-key", masked, `--token=${masked}`, masked, "--max-tokens", "400"],
      },
      redactedKeys: ["command"],
    },
    {
      config: { url: `https://me:${masked}@wiki.example/${masked}?token=${masked}&page=1` },
      redactedKeys: ["url"],
    },
  ]);
  const stored = { crm, wiki };
  const given = { crm: shown[0]!.config, wiki: shown[1]!.config };
  assert.deepEqual(withStoredSecrets(given, stored), stored);

  const elsewhere = { wiki: { url: `https://other.example/${masked}` } };
  assert.throws(() => withStoredSecrets(elsewhere, stored), { code: "invalid_payload" });
  // Which of the two keys is left can't be told.
  const two = { crm: { command: ["crm", "--api-key", "old", "--api-key", "new"] } };
  const one = { crm: { command: ["crm", "--api-key", masked] } };
  assert.throws(() => withStoredSecrets(one, two), { code: "invalid_payload" });
});

test("a connector with a long address doesn't hold up the app", () => {
  const began = performance.now();
  for (const url of ["x".repeat(200_000), `//${"?".repeat(200_000)}`]) {
    assert.deepEqual(redactMcpConfig({ url }).config, { url });
  }
  assert.ok(performance.now() - began < 2000);
});
