import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { closeRuntimeDatabasesUnder } from "../core/state/runtime-database.ts";
import { runServer } from "../testing/running-server.ts";

test("commands of an older form are mended by the first request, and the engine hears of it", async (t) => {
  const reloaded = Promise.withResolvers<void>();
  const { baseUrl } = await startRecordingEngine(t, {
    "POST /instance/dispose": () => reloaded.resolve(),
  });
  const { folder, config, ask } = await runServer(t, { options: { opencodeBaseUrl: baseUrl } });
  const command = join(folder, "content", "commands", "tidy.md");
  await mkdir(join(command, ".."), { recursive: true });
  await writeFile(command, "---\nname: tidy\nmodel: null\n---\nTidy up.\n");
  // The engine never responds to the reload, and the request must not wait for it.
  await ask(`GET /workspace/${config.workspaces[0]?.id}/events`);
  await reloaded.promise;
  assert.doesNotMatch(await readFile(command, "utf8"), /model/);
});

test("scheduled tasks that can't be opened stop only themselves", async (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  t.mock.method(console, "error", () => {});
  const folder = await temporaryFolder(t);
  const database = new DatabaseSync(join(folder, "runtime.sqlite"));
  database.exec("CREATE TABLE scheduled_task_runs (damaged)");
  database.close();
  const options = { configPath: join(folder, "server.json") };
  const { ask } = await runServer(t, { options });
  t.after(() => closeRuntimeDatabasesUnder(folder));
  assert.equal((await ask("GET /app/locale")).status, 200);
  assert.equal((await ask("GET /scheduled-tasks")).status, 500);
  assert.match(String(warn.mock.calls[0]?.arguments[0]), /without the scheduled tasks/);
});
