/*
 * Checks that a new list of models is stored before an engine is told to reload, and that no
 * reload happens without need. The providers helper calls the route's handler directly, with a
 * stub that records which workspaces were reloaded. The last test uses the whole server instead,
 * to see what happens when no engine is configured.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { type TestContext, test } from "node:test";
import type { RouteContext } from "../core/http/routing.ts";
import { writeRuntimeOpencodeConfig } from "../core/state/engine-record.ts";
import { runServer } from "../testing/running-server.ts";
import { createProviderRoutes } from "./providers.ts";

async function providers(t: TestContext) {
  const { config } = await runServer(t);
  const reloaded: string[] = [];
  // Shared with the stub below. A test sets it to true to get an engine that is busy: the stub
  // then records nothing and returns false, which the route reports as "skipped".
  const engine = { isAtWork: false };
  const handlers = createProviderRoutes({
    config,
    async reloadEngine({ name }) {
      if (!engine.isAtWork) reloaded.push(name);
      return !engine.isAtWork;
    },
  });
  const write = async (provider: unknown) => {
    // An undefined provider disappears here, so the body becomes {}. That is how a missing
    // provider is tested.
    const body = JSON.stringify({ provider });
    const request: RouteContext["request"] = new Request("http://127.0.0.1/", {
      method: "PATCH",
      body,
    });
    const answer = await handlers["PATCH /runtime-config/providers"]?.({
      request,
    } as RouteContext);
    return (await answer?.json()) as Record<string, unknown>;
  };
  return { config, engine, reloaded, write };
}

test("a new list of models is in the engine's file before every folder's engine is told", async (t) => {
  const { reloaded, write } = await providers(t);
  const brivane = { models: { "m-1": { limit: { output: 32_000 } } } };
  const first = await write({ brivane });
  assert.partialDeepStrictEqual(first, { ok: true, changed: true, reload: "reloaded" });
  assert.deepEqual(first["provider"], { brivane });
  assert.match(await readFile(String(first["runtimeConfigPath"]), "utf8"), /"m-1"/);
  const again = await write({ brivane });
  assert.partialDeepStrictEqual(again, { changed: false, reload: "skipped" });
  // Two writes led to one reload, because the second list equals the stored one.
  assert.deepEqual(reloaded, ["site"]);
});

test("the window is told when the engine reads a new list only later", async (t) => {
  const { engine, write } = await providers(t);
  engine.isAtWork = true;
  const answer = await write({ brivane: { models: {} } });
  assert.partialDeepStrictEqual(answer, { changed: true, reload: "skipped" });
});

test("an unchanged list cuts off no chat when the file only catches up with a renewed token", async (t) => {
  const { config, write } = await providers(t);
  // Changes the engine's record behind the route's back and then sends the same list of models, so
  // the engine's file has something to catch up with although the list hasn't changed.
  async function writeAfter(Authorization: string, more = {}) {
    const crm = { type: "remote", url: "https://crm.example/mcp", headers: { Authorization } };
    await writeRuntimeOpencodeConfig(config, (record) => ({ ...record, mcp: { crm }, ...more }));
    return (await write({ brivane: { models: {} } }))["reload"];
  }
  // The first call stores the list, so its answer isn't looked at. In the second only the token
  // differs, which is no reason to reload. The third adds a plugin, which is.
  await writeAfter("Bearer first");
  assert.equal(await writeAfter("Bearer second"), "skipped");
  assert.equal(await writeAfter("Bearer third", { plugin: ["a-plugin"] }), "reloaded");
});

test("no provider but the app's own is written, nor where its calls go", async (t) => {
  const { config, reloaded, write } = await providers(t);
  for (const provider of [
    undefined,
    { other: {} },
    { brivane: null },
    { brivane: { npm: "another" } },
    { brivane: { options: { baseURL: "https://elsewhere.example" } } },
  ]) {
    await assert.rejects(write(provider), { status: 400, code: "invalid_payload" });
  }
  // Emptied in place, since the handler holds this same config object. The body is still invalid,
  // so the new code shows that the workspace is checked first.
  config.workspaces.length = 0;
  await assert.rejects(write(undefined), { status: 400, code: "workspace_missing" });
  assert.deepEqual(reloaded, []);
});

test("without an engine, an unchanged list is skipped", async (t) => {
  const { ask } = await runServer(t);
  const write = () =>
    ask("PATCH /runtime-config/providers", {
      as: "host",
      body: { provider: { brivane: { models: {} } } },
    });
  // The first write stores the list and then fails for want of an engine. The second finds it
  // unchanged, needs no engine and succeeds.
  assert.equal((await write()).body["code"], "opencode_unconfigured");
  assert.partialDeepStrictEqual(await write(), { status: 200, body: { reload: "skipped" } });
});
