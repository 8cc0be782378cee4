import assert from "node:assert/strict";
import { test } from "node:test";
import { createJsonRows } from "./json-rows.ts";
import { APP_RECORD_ID } from "./runtime-database.ts";
import {
  hasOmbrelayWorkspaceConfig,
  readOmbrelayAppConfig,
  readOmbrelayWorkspaceConfig,
  seedOmbrelayWorkspaceConfigIfEmpty,
  splitOmbrelayConfig,
  writeOmbrelayAppConfig,
  writeOmbrelayWorkspaceConfig,
} from "./settings-documents.ts";
import { temporaryServer } from "./testing/temporary-server.ts";

/** The table as an earlier version may have left it. */
const rawRows = createJsonRows("ombrelay_workspace_configs");
const rawRow = (key: string) => ({ key, fromDocument: (document: unknown) => document });

test("a folder never holds the app's settings, nor the app a folder's", async (t) => {
  const { config } = await temporaryServer(t);
  const both = { brivaneOrgId: "org", version: 1 };
  assert.deepEqual(splitOmbrelayConfig(both), {
    app: { brivaneOrgId: "org" },
    workspace: { version: 1 },
  });
  assert.deepEqual(await writeOmbrelayAppConfig(config, () => both), { brivaneOrgId: "org" });
  const changed = () => ({ ...both, brivaneOrgId: "other" });
  assert.deepEqual(await writeOmbrelayWorkspaceConfig(config, "ws_1", changed), { version: 1 });
  assert.deepEqual(await rawRows.read(config, rawRow("ws_1")), { version: 1 });
  assert.deepEqual(await readOmbrelayAppConfig(config), { brivaneOrgId: "org" });

  assert.deepEqual(await readOmbrelayWorkspaceConfig(config, APP_RECORD_ID), {});
  const misdirected = writeOmbrelayWorkspaceConfig(config, APP_RECORD_ID, () => both);
  await assert.rejects(misdirected, /written through writeOmbrelayAppConfig/);
});

test("what an earlier version left on the wrong row is not answered and goes at the next write", async (t) => {
  const { config } = await temporaryServer(t);
  const old = { version: 1, authorizedRoots: ["/old"] };
  for (const key of ["ws_1", APP_RECORD_ID]) await rawRows.update(config, rawRow(key), () => old);
  assert.deepEqual(await readOmbrelayWorkspaceConfig(config, "ws_1"), { version: 1 });
  assert.deepEqual(await readOmbrelayAppConfig(config), { authorizedRoots: ["/old"] });

  await writeOmbrelayWorkspaceConfig(config, "ws_1", (current) => current);
  assert.deepEqual(await rawRows.read(config, rawRow("ws_1")), { version: 1 });
  await writeOmbrelayAppConfig(config, (current) => current);
  assert.deepEqual(await rawRows.read(config, rawRow(APP_RECORD_ID)), {
    authorizedRoots: ["/old"],
  });
});

test("a workspace is given its first document once", async (t) => {
  const { config } = await temporaryServer(t);
  const seed = (version: number) =>
    seedOmbrelayWorkspaceConfigIfEmpty(config, "ws_1", { version, authorizedRoots: ["/new"] });
  assert.equal(await hasOmbrelayWorkspaceConfig(config, "ws_1"), false);
  assert.deepEqual(await seed(1), { version: 1 });
  assert.equal(await hasOmbrelayWorkspaceConfig(config, "ws_1"), true);
  assert.deepEqual(await seed(2), { version: 1 });
});
