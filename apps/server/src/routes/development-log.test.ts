/*
 * Runs a real server and posts console entries without a token, first with development mode off,
 * then on, then without a log file. The steps share the process environment and build on each
 * other, so their order matters.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";

const json = { "content-type": "application/json; charset=utf-8" };

test("the window's console goes to the developer's file, one line an entry", async (t) => {
  const { ask, folder } = await runServer(t);
  const send = async (body: unknown, headers = json) => {
    const answer = await ask("POST /dev/log", { as: "nobody", body, headers });
    return [answer.status, answer.body["reason"] ?? answer.body["count"]];
  };
  const probe = async () => (await ask("GET /dev/log", { as: "nobody" })).body;
  t.after(() => {
    delete process.env["OMBRELAY_DEV_MODE"];
    delete process.env["OMBRELAY_DEV_LOG_FILE"];
  });

  const path = join(folder, "logs", "window.log");
  process.env["OMBRELAY_DEV_LOG_FILE"] = path;
  assert.deepEqual(await send({}), [403, "dev_log_disabled"]);
  assert.deepEqual(await probe(), { ok: false, reason: "dev_log_disabled" });

  process.env["OMBRELAY_DEV_MODE"] = "1";
  assert.deepEqual(await probe(), { ok: true, path });
  // JSON is named only in a parameter here. The route tests the start of the header, so this is
  // still plain text.
  const plain = { "content-type": "text/plain; x=application/json" };
  assert.deepEqual(await send({}, plain), [400, "invalid_content_type"]);
  assert.deepEqual(await send("{"), [400, "invalid_json"]);
  // An array counts as a batch of three. What isn't an object is wrapped as raw text, so the inner
  // array becomes "a,null".
  assert.deepEqual(await send([1, { level: "warn" }, ["a", null]]), [200, 3]);
  const lines = (await readFile(path, "utf8")).trimEnd().split("\n");
  const entries = lines.map((line) => {
    const { at, ...entry } = JSON.parse(line);
    assert.ok(Date.parse(at));
    return entry;
  });
  assert.deepEqual(entries, [{ raw: "1" }, { level: "warn" }, { raw: "a,null" }]);

  delete process.env["OMBRELAY_DEV_LOG_FILE"];
  // With development mode still on, the missing path gives 404, not 403.
  assert.deepEqual(await send({}), [404, "dev_log_disabled"]);
});
