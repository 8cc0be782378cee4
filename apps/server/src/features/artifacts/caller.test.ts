/*
 * Publishes and withdraws on a test server with a signal that is aborted from the start, then
 * reads the uploads and withdrawals the cloud recorded to see that the refusal came before either.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { runPublishingServer } from "../../routes/testing/publishing-server.ts";
import { publishArtifact } from "./publish.ts";
import { withdrawArtifact } from "./withdraw.ts";

test("a stopped call of the agent's changes nothing in the cloud; the member's own is finished", async (t) => {
  const { cloud, config, write, at } = await runPublishingServer(t);
  await write({ "site/index.html": "<p>Hello" });
  const agent = { byMember: false, signal: AbortSignal.abort() };

  // A folder and a single page are both tried, so neither kind of publish can lose the check
  // unnoticed.
  for (const path of [at("site"), at("site/index.html")]) {
    await assert.rejects(publishArtifact(config, { path }, agent), /stopped/);
  }
  assert.deepEqual(cloud.uploads, []);

  // The signal is still the aborted one, so only `byMember` lets this through. It also supplies
  // the id to withdraw.
  const { id } = await publishArtifact(config, { path: at("site") }, { ...agent, byMember: true });
  await assert.rejects(withdrawArtifact(config, { id }, agent), /stopped/);
  assert.deepEqual(cloud.withdrawals, []);
});
