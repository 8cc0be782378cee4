import assert from "node:assert/strict";
import { test } from "node:test";
import {
  readRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { addMcp, removeMcp, setMcpEnabled } from "./entries.ts";

const notes = { type: "local", command: ["notes"] };
const mail = { type: "remote", url: "https://mail.example/mcp", headers: { "x-key": "k" } };

test("an entry is replaced whole, switched and removed", async (t) => {
  const { config } = await temporaryServer(t);
  const entries = async () => (await readRuntimeOpencodeConfig(config)).mcp;
  assert.deepEqual(await addMcp(config, "notes", mail), { action: "added" });
  assert.deepEqual(await addMcp(config, "notes", notes), { action: "updated" });
  assert.equal(await setMcpEnabled(config, "notes", false), true);
  assert.deepEqual(await entries(), { notes: { ...notes, enabled: false } });
  assert.deepEqual(
    [await removeMcp(config, "notes"), await removeMcp(config, "notes")],
    [true, false],
  );
  assert.deepEqual(await entries(), {});
});

test("changes made at once don't undo each other", async (t) => {
  const { config } = await temporaryServer(t);
  await addMcp(config, "old", notes);
  await Promise.all([
    addMcp(config, "notes", notes),
    removeMcp(config, "old"),
    addMcp(config, "mail", mail),
  ]);
  const { mcp } = await readRuntimeOpencodeConfig(config);
  assert.deepEqual(mcp, { notes, mail });
});

test("what isn't there or couldn't work is not switched on", async (t) => {
  const { config } = await temporaryServer(t);
  const mcp = { empty: { type: "local", command: [] }, odd: 7 };
  await writeRuntimeOpencodeConfig(config, () => ({ mcp }));
  for (const name of ["empty", "odd", "gone", "constructor"]) {
    assert.equal(await setMcpEnabled(config, name, true), false, name);
  }
  assert.equal(await removeMcp(config, "constructor"), false);
  assert.deepEqual((await readRuntimeOpencodeConfig(config)).mcp, mcp);
});

test("a refused entry is not stored", async (t) => {
  const { config } = await temporaryServer(t);
  await assert.rejects(addMcp(config, "-x", notes), { code: "invalid_mcp_name" });
  await assert.rejects(addMcp(config, "x", { type: "local" }), { code: "invalid_mcp_config" });
  // Its tools would run unasked.
  await assert.rejects(addMcp(config, "ombrelay-ui", mail), { code: "invalid_mcp_name" });
  // The member's token would go there.
  await assert.rejects(addMcp(config, "brivane-cloud", mail), { code: "invalid_mcp_config" });
  assert.deepEqual(await readRuntimeOpencodeConfig(config), {});
});
