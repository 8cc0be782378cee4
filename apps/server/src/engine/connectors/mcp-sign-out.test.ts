/*
 * Checks when sign-ins at MCP servers end, against an engine that records the requests it gets.
 * Both tests start from signedInAtMail, which sets up one project, a connector in the record and a
 * sign-in for it on disk, and then look for requests to delete that sign-in. The first calls
 * endSignInsOfOthers for a series of members, and its steps build on what earlier ones stored. The
 * second just writes the record, so the listener from keepMcpServersCurrent has to do the work.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname } from "node:path";
import { type TestContext, test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { createReloadEventStore } from "../../core/changes/reload-events.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { readStoredMcpToolSettings, writeStoredMcpToolSetting } from "../../core/state/app-rows.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { keepMcpServersCurrent } from "./mcp-server-changes.ts";
import { endSignInsOfOthers } from "./mcp-sign-out.ts";

const mail = { type: "remote", url: "https://mail.example" };

/** An engine with a sign-in at the connector "mail". */
async function signedInAtMail(t: TestContext) {
  const answers = { "DELETE /mcp/mail/auth": undefined as unknown };
  const { baseUrl, asked } = await startRecordingEngine(t, answers);
  // Without a project to reach the engine through, endSignInsOfOthers would return before it asks
  // for anything.
  const project = { id: "ws_1", name: "Site", path: tmpdir(), preset: "starter" };
  const { folder, config } = await temporaryServer(t, {
    workspaces: [{ ...project, workspaceType: "local" }],
    opencodeBaseUrl: baseUrl,
  });
  process.env.OMBRELAY_MACHINE_ROOT = folder;
  const { mcpAuthFile } = serverRoots({ configPath: config.configPath }).files;
  await mkdir(dirname(mcpAuthFile), { recursive: true });
  // Empty tokens are enough, as a sign-in is found by the server's name. The requests don't change
  // this file, so "mail" stays listed in it after a sign-out.
  await writeFile(mcpAuthFile, '{ "mail": { "tokens": {} } }');
  await writeRuntimeOpencodeConfig(config, () => ({ mcp: { mail } }));
  const signedOut = () =>
    asked.filter(({ request }) => request.startsWith("DELETE /mcp/mail/auth")).length;
  return { config, answers, signedOut };
}

test("connectors stay signed in and allowed for the member who did it, and not for the next", async (t) => {
  const { config, answers, signedOut } = await signedInAtMail(t);
  const told: string[] = [];
  const server = {
    config,
    reloadEvents: {
      recordDebounced: (id: string) => void told.push(id),
      markChanged: () => void told.push("all"),
    },
  };
  await writeStoredMcpToolSetting(config, "mail", "send", "always_allow");
  await writeStoredMcpToolSetting(config, "mail", "erase", "blocked");

  for (const member of ["ann", "ann"]) await endSignInsOfOthers(server, member);
  assert.equal(signedOut(), 0);
  assert.equal((await readStoredMcpToolSettings(config))["mail"]?.["send"], "always_allow");
  answers["DELETE /mcp/mail/auth"] = (response: { destroy(): void }) => response.destroy();
  // The failure comes before the new member is stored, so "ann" is still the former member at the
  // next call, which tries again.
  await assert.rejects(endSignInsOfOthers(server, "bo"));
  answers["DELETE /mcp/mail/auth"] = true;
  await endSignInsOfOthers(server, "bo");
  assert.equal(signedOut(), 2, "what failed is done at the next call");
  await endSignInsOfOthers(server, "bo");
  assert.equal(signedOut(), 2);
  // The allowances went in the call that failed, hence "all" first and just once. The project is
  // told after a sign-out that succeeded.
  assert.deepEqual(told, ["all", "ws_1"]);
  assert.deepEqual(await readStoredMcpToolSettings(config), { mail: { erase: "blocked" } });

  // Removed while the engine couldn't be told.
  await writeRuntimeOpencodeConfig(config, () => ({}));
  // The member is the same as before, so it is the connector's absence from the record that ends
  // this sign-in.
  await endSignInsOfOthers(server, "bo");
  assert.equal(signedOut(), 3);
});

test("the sign-in at a connector ends when the connector is removed, as by removing its plugin", async (t) => {
  const { config, answers, signedOut } = await signedInAtMail(t);
  const { promise: hasEnded, resolve } = Promise.withResolvers<void>();
  // The listener doesn't wait for the sign-out, so the test waits for the request itself to
  // arrive.
  answers["DELETE /mcp/mail/auth"] = (response: { end(): void }) => resolve(response.end());
  t.after(keepMcpServersCurrent(config, createReloadEventStore(), { forget() {} }));
  // Adding a connector, removing another one and disabling "mail" must all leave the sign-in at
  // "mail" alone.
  for (const mcp of [{ mail, notes: mail }, { mail }, { mail: { ...mail, enabled: false } }]) {
    await writeRuntimeOpencodeConfig(config, () => ({ mcp }));
  }
  assert.equal(signedOut(), 0);
  await writeRuntimeOpencodeConfig(config, () => ({}));
  await hasEnded;
});
