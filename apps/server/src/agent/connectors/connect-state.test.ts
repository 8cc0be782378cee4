import assert from "node:assert/strict";
import { readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import {
  inspectConnectState,
  readConnectState,
  writeConnectCloudMcp,
  writeConnectState,
} from "./connect-state.ts";

const tesselApiOrigins = () => ["https://rail.example"];
const rail = (token: string) => ({
  type: "remote",
  url: "https://rail.example/mcp/agent",
  headers: { Authorization: `Bearer ${token}` },
});
const usual = { connectEnabled: false, updatedAt: 0, cloudMcp: null };

test("writes at once keep each other's half, and the last token stays", async (t) => {
  const { config, folder } = await temporaryServer(t, { tesselApiOrigins });
  assert.deepEqual(await inspectConnectState(config), { status: "missing", state: usual });
  await Promise.all([
    writeConnectCloudMcp(config, rail("old")),
    writeConnectState(config, { connectEnabled: true }),
    writeConnectCloudMcp(config, rail("new")),
    writeConnectState(config, { connectEnabled: true }),
  ]);
  const { connectEnabled, cloudMcp } = await readConnectState(config);
  assert.deepEqual({ connectEnabled, cloudMcp }, { connectEnabled: true, cloudMcp: rail("new") });
  const { mode } = await stat(join(folder, "connect-state.json"));
  if (process.platform !== "win32") assert.equal(mode & 0o777, 0o600);
});

test("an entry that would send the token elsewhere is refused, and the file stays", async (t) => {
  const { config, folder } = await temporaryServer(t, { tesselApiOrigins });
  await writeConnectCloudMcp(config, rail("mine"));
  const before = await readFile(join(folder, "connect-state.json"), "utf8");
  const elsewhere = { ...rail("mine"), url: "https://other.example/mcp/agent" };
  await assert.rejects(writeConnectCloudMcp(config, elsewhere), { code: "invalid_mcp_config" });
  assert.equal(await readFile(join(folder, "connect-state.json"), "utf8"), before);
});

for (const { text, status, state = usual } of [
  { text: "[]", status: "invalid" },
  { text: '{"connectEnabled":"true"}', status: "invalid" },
  { text: "{", status: "invalid" },
  { text: `{"connectEnabled":true}${" ".repeat(16 * 1024)}`, status: "unreadable" },
  {
    text: '{"connectEnabled":true,"updatedAt":"now","cloudMcp":[],"more":1}',
    status: "available",
    state: { ...usual, connectEnabled: true },
  },
]) {
  test(`a state file of ${text.slice(0, 40).trim()} is ${status}`, async (t) => {
    const { config, folder } = await temporaryServer(t);
    await writeFile(join(folder, "connect-state.json"), text);
    assert.deepEqual(await inspectConnectState(config), { status, state });
    await writeConnectState(config, { connectEnabled: true });
    assert.equal((await inspectConnectState(config)).status, "available");
  });
}
