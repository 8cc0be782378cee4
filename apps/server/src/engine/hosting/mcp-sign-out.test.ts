/*
 * Calls endSignInsOfOthers for one member and then another, against an engine that records its
 * requests and a file that holds one sign-in, for mail. The calls build on each other, so their
 * order matters. The engine's answer to the sign-out is swapped in between, and the recorded
 * requests show when one was tried.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname } from "node:path";
import { test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { endSignInsOfOthers } from "./mcp-sign-out.ts";

test("connectors stay signed in for the member who did it, and not for the next", async (t) => {
  const answers = { "DELETE /mcp/mail/auth": undefined as unknown };
  const { baseUrl, asked } = await startRecordingEngine(t, answers);
  const project = { id: "ws_1", name: "Site", path: tmpdir(), preset: "starter" };
  const { folder, config } = await temporaryServer(t, {
    workspaces: [{ ...project, workspaceType: "local" }],
    opencodeBaseUrl: baseUrl,
  });
  process.env.OMBRELAY_MACHINE_ROOT = folder;
  const { mcpAuthFile } = serverRoots({ configPath: config.configPath }).files;
  await mkdir(dirname(mcpAuthFile), { recursive: true });
  await writeFile(mcpAuthFile, '{ "mail": { "tokens": {} } }');
  const told: string[] = [];
  const server = {
    config,
    reloadEvents: { recordDebounced: (id: string) => void told.push(id) },
  };
  // Counts requests that reached the engine, whether or not it answered them, so a failed try
  // counts too.
  const signedOut = () =>
    asked.filter(({ request }) => request.startsWith("DELETE /mcp/mail/auth")).length;

  for (const member of ["ann", "ann"]) await endSignInsOfOthers(server, member);
  assert.equal(signedOut(), 0);
  // Dropping the connection leaves the client without any HTTP status, unlike a 404, which
  // signOutOfMcpServer accepts.
  answers["DELETE /mcp/mail/auth"] = (response: { destroy(): void }) => response.destroy();
  await assert.rejects(endSignInsOfOthers(server, "bo"));
  answers["DELETE /mcp/mail/auth"] = true;
  await endSignInsOfOthers(server, "bo");
  assert.equal(signedOut(), 2, "what failed is done at the next call");
  await endSignInsOfOthers(server, "bo");
  assert.equal(signedOut(), 2);
  // Five calls, one of them failed, add up to one announcement.
  assert.deepEqual(told, ["ws_1"]);
});
