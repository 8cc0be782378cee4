import assert from "node:assert/strict";
import { test } from "node:test";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { writeOmbrelayAppConfig } from "../../core/state/settings-documents.ts";
import { serverWith, temporaryServer } from "../../core/state/testing/temporary-server.ts";
import {
  getBrivaneModelFacts,
  readBrivaneModelFacts,
  setBrivaneModelFacts,
} from "./facts-cache.ts";

const idsOf = async (config: ServerConfig, organization: string) => [
  ...(await getBrivaneModelFacts(config, organization)).keys(),
];

test("an organisation's models are known to it alone, also after a restart", async (t) => {
  const { config, folder } = await temporaryServer(t);
  await setBrivaneModelFacts(config, "org-a", [{ id: "a" }]);
  const restarted = serverWith(folder);
  for (const server of [config, restarted]) {
    assert.deepEqual(await idsOf(server, "org-b"), []);
    assert.deepEqual(await idsOf(server, "org-a"), ["a"]);
  }
  assert.equal((await readBrivaneModelFacts(config)).size, 0);
  await writeOmbrelayAppConfig(config, (current) => ({ ...current, brivaneOrgId: " org-a " }));
  assert.deepEqual([...(await readBrivaneModelFacts(config)).keys()], ["a"]);
});

test("a former organisation's list that comes late replaces nothing", async (t) => {
  const { config, folder } = await temporaryServer(t);
  await writeOmbrelayAppConfig(config, (current) => ({ ...current, brivaneOrgId: "org-b" }));
  await setBrivaneModelFacts(config, "org-b", [{ id: "b" }]);
  await setBrivaneModelFacts(config, "org-a", [{ id: "a" }]);
  for (const server of [config, serverWith(folder)]) {
    assert.deepEqual([...(await readBrivaneModelFacts(server)).keys()], ["b"]);
  }
});

test("a list that can't be stored leaves the last one known", async (t) => {
  const { config } = await temporaryServer(t);
  await setBrivaneModelFacts(config, "org-a", [{ id: "a" }]);
  await assert.rejects(setBrivaneModelFacts(config, "org-a", [{ id: "b", size: 1n }]));
  assert.deepEqual(await idsOf(config, "org-a"), ["a"]);
});
