import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import {
  assertCloudRailWritable,
  cloudRailAllowed,
  OMBRELAY_CLOUD_MCP_NAME,
  withoutUnvouchedRail,
} from "./rail-origin.ts";

const config = { tesselApiOrigins: () => ["not an address", "https://tessel.example"] };
const refusal = { status: 400, code: "invalid_mcp_config" };

afterEach(() => {
  delete process.env.OMBRELAY_DEV_MODE;
});

for (const { address, allowed } of [
  { address: "https://tessel.example/api/vantor/mcp/agent", allowed: "always" },
  { address: "https://tessel.example:8443/", allowed: "never" },
  { address: "http://tessel.example/", allowed: "never" },
  { address: "https://me:secret@tessel.example/", allowed: "never" },
  { address: "ftp://tessel.example/", allowed: "never" },
  { address: "tessel.example", allowed: "never" },
  { address: "http://127.0.0.1:9000/", allowed: "in development" },
  { address: "http://[::1]/", allowed: "in development" },
  { address: "http://localhost.example/", allowed: "never" },
  { address: "http://127.0.0.1.example/", allowed: "never" },
]) {
  test(`${address} may ${allowed} receive the member's token`, () => {
    assert.equal(cloudRailAllowed(config, address), allowed === "always");
    process.env.OMBRELAY_DEV_MODE = "1";
    assert.equal(cloudRailAllowed(config, address), allowed !== "never");
  });
}

const elsewhere = { type: "remote", url: "https://elsewhere.example" };
for (const { change, before, after, refused } of [
  { change: "another server's address", after: elsewhere, refused: true },
  { change: "a program", after: { type: "local", command: ["serve"] }, refused: true },
  { change: "an entry switched off", after: { ...elsewhere, enabled: false }, refused: false },
  { change: "the same entry", before: elsewhere, after: { ...elsewhere }, refused: false },
  { change: "no entry", before: elsewhere, after: undefined, refused: false },
  {
    change: "the console's address",
    before: elsewhere,
    after: { type: "remote", url: "https://tessel.example/mcp" },
    refused: false,
  },
]) {
  test(`writing ${change} for the rail is ${refused ? "refused" : "accepted"}`, () => {
    const write = () => assertCloudRailWritable(config, before, after);
    if (refused) assert.throws(write, refusal);
    else write();
  });
}

test("the engine is given no rail that nobody vouches for now, and the record keeps it", () => {
  const rail = { type: "remote", url: "https://tessel.example/mcp" };
  const record = { plugin: [], mcp: { [OMBRELAY_CLOUD_MCP_NAME]: rail, notes: { type: "local" } } };
  assert.equal(withoutUnvouchedRail(config, record), record);
  assert.deepEqual(withoutUnvouchedRail({}, record), {
    plugin: [],
    mcp: { notes: { type: "local" } },
  });
  assert.equal(record.mcp[OMBRELAY_CLOUD_MCP_NAME], rail);
});
