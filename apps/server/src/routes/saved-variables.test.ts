/*
 * Drives the variable routes of a running server from saving to removal, and looks at the store's
 * file where the answer alone proves too little. Each test starts its own server through one
 * helper, which asks as the host. Within a test the order matters, since later checks build on
 * what earlier requests stored. The last test covers the restart marks, which work even where
 * saving is refused.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { type TestContext, test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { runServer } from "../testing/running-server.ts";

/**
 * The helper's ask replaces the server's own, so tests name only the route and the body.
 */
async function variablesOf(t: TestContext) {
  const server = await runServer(t);
  const ask = (route: string, body?: unknown) => server.ask(route, { as: "host", body });
  const keys = async () => (await ask("GET /env/keys")).body["keys"];
  return { ...server, ask, keys, file: serverRoots().server.envFile };
}

test("a variable is saved as it was typed, shown when asked for, and removed", async (t) => {
  const { ask, keys } = await variablesOf(t);
  // The name loses its spaces and the value keeps them: the list below shows keys with " s e ".
  assert.deepEqual((await ask("PUT /env", { key: " keys ", value: " s e " })).body, {
    ok: true,
    count: 1,
  });
  // The same name twice in one request: both entries are counted, the later value is the one kept,
  // and the first, which has no value, leaves no trace.
  const entries = [{ key: "A" }, { key: "A", value: "2" }];
  assert.equal((await ask("PUT /env", { entries })).body["count"], 2);
  // The path of the list is no variable's, whatever a variable is called.
  assert.deepEqual(await keys(), ["A", "keys"]);

  const { item } = (await ask("GET /env/A")).body as { item: { updatedAt: number } };
  const { updatedAt } = item;
  assert.deepEqual(item, { key: "A", updatedAt, hasValue: true, value: "2" });
  const { items } = (await ask("GET /env")).body as { items: { value: string }[] };
  assert.deepEqual(
    items.map(({ value }) => value),
    ["2", " s e "],
  );
  // The comparison is strict, so a value that slipped into the answer would fail it, even an empty
  // one.
  const { body: shown } = await ask("GET /env?includeValues=no");
  assert.deepEqual((shown["items"] as object[])[0], { key: "A", updatedAt, hasValue: true });

  // Only GET has a fixed route at this path, so DELETE reaches the variable called keys. The
  // second attempt finds it gone.
  assert.deepEqual((await ask("DELETE /env/keys")).body, { ok: true });
  assert.equal((await ask("DELETE /env/keys")).body["code"], "env_not_found");
  assert.deepEqual(await keys(), ["A"]);
});

test("one entry that is refused keeps all of them out", async (t) => {
  const { ask, keys } = await variablesOf(t);
  const good = { key: "GOOD", value: "1" };
  // Most cases put a good entry first, so saving entry by entry would leave GOOD behind and fail
  // the last check. The lower-case ombrelay_token shows that reserved names are matched whatever
  // their case.
  for (const { body, code } of [
    { body: { entries: [good, 7] }, code: "invalid_entry" },
    { body: { entries: [good, { key: "1X" }] }, code: "invalid_env_key" },
    { body: { entries: [good, { key: "ombrelay_token" }] }, code: "reserved_env_key" },
    { body: { entries: [] }, code: "no_entries" },
    { body: {}, code: "invalid_env_key" },
  ]) {
    const refused = await ask("PUT /env", body);
    assert.deepEqual([refused.status, refused.body["code"]], [400, code], JSON.stringify(body));
  }
  assert.deepEqual(await keys(), []);
});

test("a damaged file is reported and left for the member to mend", async (t) => {
  const { ask, file } = await variablesOf(t);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, "{ damaged");
  // PUT is in the list because saving over a file that can't be read would destroy what the member
  // could still rescue.
  for (const route of ["GET /env", "GET /env/A", "PUT /env", "DELETE /env/A"]) {
    const body = route === "PUT /env" ? { key: "A", value: "1" } : undefined;
    const refused = await ask(route, body);
    assert.deepEqual([refused.status, refused.body["code"]], [409, "invalid_env_store"], route);
  }
  assert.equal(await readFile(file, "utf8"), "{ damaged");
});

test("what waits for a restart is remembered by runtime, also on a read-only server", async (t) => {
  const { ask, config } = await variablesOf(t);
  config.readOnly = true;
  assert.equal((await ask("PUT /env", { key: "A", value: "1" })).body["code"], "read_only");
  const put = async (body: unknown) => (await ask("PUT /env/status", body)).body;
  const engine = { runtimeKey: "engine", pendingChanges: true };
  assert.deepEqual(await put({ ...engine, runtimeKey: " engine " }), engine);
  assert.deepEqual((await ask("GET /env/status?runtimeKey=engine")).body, engine);
  const usual = { runtimeKey: "default", pendingChanges: false };
  assert.deepEqual((await ask("GET /env/status")).body, usual);
  // The text "true" isn't the boolean, so this request clears the mark that was set above.
  assert.deepEqual(await put({ ...engine, pendingChanges: "true" }), {
    ...engine,
    pendingChanges: false,
  });
});
