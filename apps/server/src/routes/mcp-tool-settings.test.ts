/*
 * Checks how permission settings for single MCP tools are stored, listed, traced back from the
 * engine's permission keys and written into the engine's config. Each test starts a small HTTP
 * server that plays all the connectors and a server whose record points at it. The tests turn on
 * one fact: a key joins server and tool with underscores and replaces other characters, so
 * different tools can share a key. Where that happens, an allowance must not take effect, while a
 * block may.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { addMcp, removeMcp } from "../agent/connectors/entries.ts";
import { createMcpToolSettings } from "../agent/connectors/tool-settings.ts";
import { readRuntimeMcpConfig, writeRuntimeOpencodeConfig } from "../core/state/engine-record.ts";
import { buildOmbrelayRuntimeConfigObject } from "../engine/configuration/file.ts";
import { engineMcpServers } from "../engine/connectors/mcp-registration.ts";
import { runServer } from "../testing/running-server.ts";

/**
 * "a/b" and "a.b" both become `docs_a_b`, the clash that several tests need, while "get.file" has
 * `docs_get_file` to itself. Two tools have no title, which is listed as null.
 */
const TOOLS = [{ name: "get.file", title: "Get" }, { name: "a/b" }, { name: "a.b" }];

/** "docs" lists its tools; "locked" and "locked_too" want a sign-in. */
async function setUp(t: TestContext) {
  const reached: unknown[] = [];
  const listener = createServer(({ url }, response) => {
    // Every request is noted, so a test can prove that a connector was not contacted.
    reached.push(url);
    response.writeHead(url === "/docs" ? 200 : 401, { "content-type": "application/json" });
    response.end(JSON.stringify({ jsonrpc: "2.0", id: 2, result: { tools: TOOLS } }));
  });
  await once(listener.listen(0, "127.0.0.1"), "listening");
  // Open keep-alive connections would otherwise hold up the listener's end.
  t.after(() => listener.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(listener.address() as AddressInfo).port}`;

  // The config function returns this same array each time. The origin is vouched for while the
  // record is written, and emptying the array below withdraws that for the rest of the test.
  const vouched = [origin];
  const { config, ask } = await runServer(t, {
    artifactsPort: {},
    config: { tesselApiOrigins: () => vouched },
  });
  // The names overlap on purpose: "locked" is the start of "locked_too", and "external" is the
  // start of the key `external_directory`.
  const names = ["docs", "locked", "locked_too", "external", "brivane-cloud"];
  const mcp = Object.fromEntries(
    names.map((name) => [name, { type: "remote", url: `${origin}/${name}` }]),
  );
  await writeRuntimeOpencodeConfig(config, (record) => ({ ...record, mcp }));
  vouched.length = 0;

  const call = async (route: string, body?: object) =>
    (await ask(route, { as: "window", body })).body;
  return {
    config,
    reached,
    list: (server: string) => call(`GET /app/mcp-servers/${server}/tools`),
    resolve: (key: string) => call(`GET /app/mcp-tool-settings/resolve?permission=${key}`),
    // The tool has to be encoded, or the slash in "a/b" would split it into two path segments.
    set: (server: string, tool: string, setting: string) =>
      call(`PUT /app/mcp-servers/${server}/tools/${encodeURIComponent(tool)}`, { setting }),
  };
}

test("the list shows the rule that the engine gets, also for tools that aren't listed", async (t) => {
  const { config, list, set } = await setUp(t);
  // Asking first is the default, so setting it on an untouched tool changes nothing.
  assert.deepEqual(await set("docs", "a/b", "ask_first"), { changed: false });
  // "gone" isn't among the server's tools. A tool with a setting is still shown, after the listed
  // ones and without a title.
  assert.deepEqual(await set("docs", "gone", "always_allow"), { changed: true });
  await set("docs", "get.file", "blocked");
  assert.deepEqual(await list("docs"), {
    listed: true,
    tools: [
      { name: "get.file", title: "Get", setting: "blocked" },
      { name: "a/b", title: null, setting: "ask_first" },
      { name: "a.b", title: null, setting: "ask_first" },
      { name: "gone", title: null, setting: "always_allow" },
    ],
  });
  // "locked_too_x" could be a tool of "locked_too" as well.
  await set("locked", "too_x", "always_allow");
  // The 401 means that no tools could be listed, so the one row comes from the stored setting. It
  // reads `ask_first` although `always_allow` was set: `locked_too_x` also fits tool "x" of
  // "locked_too", and the engine's rule below is "ask" as well.
  assert.deepEqual(await list("locked"), {
    listed: false,
    tools: [{ name: "too_x", title: null, setting: "ask_first" }],
  });
  const { permission } = await buildOmbrelayRuntimeConfigObject(config);
  assert.partialDeepStrictEqual(permission, {
    docs_get_file: "deny",
    docs_gone: "allow",
    locked_too_x: "ask",
  });
});

test("an allowance for one tool is refused where it would free another one", async (t) => {
  const { list, set } = await setUp(t);
  await list("docs");
  // Allowing "a/b" would allow "a.b" too, since both have the key `docs_a_b`. Blocking both by one
  // key is accepted, because it frees nothing.
  assert.equal((await set("docs", "a/b", "always_allow"))["code"], "mcp_tool_ambiguous");
  assert.deepEqual(await set("docs", "a/b", "blocked"), { changed: true });
});

test("no connector is asked for its tools by a question; what was set for one counts for the listed tool", async (t) => {
  const { config, reached, list, resolve, set } = await setUp(t);
  const question = await resolve("docs_get_file");
  // Nothing has been listed yet, so the tool's name is simply the rest of the key, with an
  // underscore where the real name has a dot.
  assert.deepEqual(question, { server: "docs", tool: "get_file", setting: "ask_first" });
  await set("docs", "get_file", "always_allow");
  assert.deepEqual(reached, []);

  const settings = async () => {
    const { tools } = (await list("docs")) as { tools: { name: string; setting: string }[] };
    return tools.map(({ name, setting }) => `${name} ${setting}`);
  };
  // "get_file" and "get.file" share the key `docs_get_file`, so what was set before the listing
  // now shows on the real tool.
  assert.deepEqual(await settings(), ["get.file always_allow", "a/b ask_first", "a.b ask_first"]);
  // Set under the listed name, the block has to win over the older allowance for "get_file", in
  // the list and in the engine's rule.
  await set("docs", "get.file", "blocked");
  assert.deepEqual(await settings(), ["get.file blocked", "a/b ask_first", "a.b ask_first"]);
  const { permission } = await buildOmbrelayRuntimeConfigObject(config);
  assert.partialDeepStrictEqual(permission, { docs_get_file: "deny" });
});

test("a question is traced to its tool only when exactly one fits", async (t) => {
  const { config, list, resolve, set } = await setUp(t);
  await list("docs");
  await set("locked", "put.file", "always_allow");
  // Three sources for a tool's name: the server's list, an earlier setting, and, when neither
  // knows it, the rest of the key.
  for (const [key, server, tool, setting] of [
    ["docs_get_file", "docs", "get.file", "ask_first"],
    ["locked_put_file", "locked", "put.file", "always_allow"],
    ["locked_get_file", "locked", "get_file", "ask_first"],
  ] as const) {
    assert.deepEqual(await resolve(key), { server, tool, setting });
  }
  // Now "put.file" and "put_file" both fit `locked_put_file`, which could be resolved a moment
  // ago.
  await set("locked", "put_file", "blocked");
  // The first three fit no configured server, `locked_too_x` fits two servers, and the last two
  // each fit two tools of one server. All get the same empty answer.
  for (const key of ["", "bash", "nobody_x", "locked_too_x", "docs_a_b", "locked_put_file"]) {
    assert.deepEqual(await resolve(key), { server: null, tool: null }, key);
  }
  const readEngineServers = () => engineMcpServers(config);
  const { isAmbiguous } = createMcpToolSettings({ config, readEngineServers });
  // Unlike `resolve`, this tells no match from several: `bash` and `nobody_x` fit nothing and are
  // false. `external_directory` is true, as it could also be a tool "directory" of the server
  // "external".
  for (const [key, expected] of Object.entries({
    bash: false,
    external_directory: true,
    nobody_x: false,
    docs_get_file: false,
    locked_too_x: true,
    docs_a_b: true,
  })) {
    assert.equal(await isAmbiguous(key), expected, key);
  }
});

test("a server that is removed takes what it was allowed with it, but not what was blocked", async (t) => {
  const { config, resolve, set } = await setUp(t);
  await set("docs", "get.file", "always_allow");
  await set("docs", "gone", "blocked");
  await removeMcp(config, "docs");
  // The name is the same but the program is a different one, so an old allowance mustn't carry
  // over. Keeping the old block does no harm.
  await addMcp(config, "docs", { type: "local", command: ["another-program"] });
  assert.equal((await resolve("docs_get_file")).setting, "ask_first");
  assert.equal((await resolve("docs_gone")).setting, "blocked");
});

test("another service under a connector's name is allowed nothing, unlike the same one at a new address", async (t) => {
  const { config, resolve, set } = await setUp(t);
  // The port is picked by the system, so the address is read back from the record.
  const { url } = fieldsOf(await readRuntimeMcpConfig(config, "docs"));
  await set("docs", "get.file", "always_allow");
  // A new path at the same origin keeps the allowance, while another host loses it. The second
  // address replaces the first one's entry, so the order matters.
  for (const [address, setting] of [
    [`${url}/v2`, "always_allow"],
    ["https://elsewhere.example/docs", "ask_first"],
  ]) {
    // Switched off, it could be switched on later.
    await addMcp(config, "docs", { type: "remote", url: address, enabled: false });
    assert.equal((await resolve("docs_get_file")).setting, setting);
  }
});

test("what can't be set is refused, and an unvouched rail is never asked", async (t) => {
  const { list, set, reached } = await setUp(t);
  // "allow" is the engine's kind of word and not one of the settings, which are `ask_first`,
  // `always_allow` and `blocked`.
  assert.equal((await set("docs", "x", "allow")).code, "invalid_payload");
  assert.equal((await set("brivane-cloud", "x", "blocked")).code, "mcp_not_asked_about");
  assert.equal((await set("nobody", "x", "blocked")).code, "mcp_not_found");
  // "constructor" exists on every plain object by inheritance, so a careless lookup would take it
  // for a configured server. "brivane-cloud" is configured, but its origin is no longer vouched
  // for.
  for (const server of ["constructor", "brivane-cloud"])
    assert.equal((await list(server)).code, "mcp_not_found");
  assert.deepEqual(reached, []);
});
