import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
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
