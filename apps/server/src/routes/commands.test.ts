import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { runProjectServer } from "./testing/project-server.ts";

test("a command typed with its slash is saved, listed and removed without it", async (t) => {
  const { folder, read, write, left } = await runProjectServer(t);
  const command = { name: "/review", template: "Read it", description: "", subtask: "yes" };
  const { body } = await write("POST commands", command);
  const listed = [{ name: "review", template: "Read it", model: null, scope: "workspace" }];
  assert.partialDeepStrictEqual(body, { items: listed });
  const path = join(folder, "content", "commands", "review.md");
  assert.match(await readFile(path, "utf8"), /Read it/);
  const trigger = { type: "command", name: "review", path };
  assert.deepEqual(await left(), ["Upserted command /review", { ...trigger, action: "updated" }]);

  for (const remains of ["is there", "is gone already"]) {
    const removed = await write("DELETE commands/review");
    assert.deepEqual(removed.body, { ok: true }, remains);
    const said = ["Deleted command review", { ...trigger, action: "removed" }];
    assert.deepEqual(await left(), said, remains);
  }
  assert.deepEqual((await read("GET commands")).body, { items: [] });
});

test("a command of an older form that is added later is repaired, and the engine must reload", async (t) => {
  const { folder, read, left } = await runProjectServer(t);
  await read("GET commands");
  const path = join(folder, "content", "commands", "old.md");
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, "---\nmodel:\n---\nDo it");
  await read("GET commands");
  assert.doesNotMatch(await readFile(path, "utf8"), /model/);
  assert.deepEqual((await left()).slice(1), [{ type: "command", action: "updated" }]);
});

for (const [command, code] of [
  [{ name: "two words", template: "x" }, "invalid_command_name"],
  [{ name: "../outside", template: "x" }, "invalid_command_name"],
  [{ name: "two words", template: " " }, "invalid_command_template"],
] as const) {
  test(`the command ${JSON.stringify(command)} is refused`, async (t) => {
    const { write } = await runProjectServer(t);
    const { status, body } = await write("POST commands", command);
    assert.deepEqual([status, body["code"]], [400, code]);
  });
}

test("only the host may ask for global commands, of which there are none", async (t) => {
  const { read } = await runProjectServer(t);
  assert.equal((await read("GET commands?scope=global")).status, 401);
  const host = { "x-ombrelay-host-token": "host-token" };
  assert.deepEqual((await read("GET commands?scope=global", host)).body, { items: [] });
});
