// The desktop's server with an engine and a ready rail. Asked for it, it uploads five large files at
// once and tells by how many MB its memory rose.
import { truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
  MODEL,
  startServerOf,
} from "../../../apps/server/src/features/rail/testing/rail-server.ts";

const ATTACH = "microsoft-365.add_attachment";
const RELAY = "POST /app/cloud-capability";

process.env["OMBRELAY_AGENT_DIAGNOSTICS_COOLDOWN_MS"] = "0";

/**
 * The argument is the JSON text that the cloud's process sends about itself. Without it,
 * JSON.parse("") throws and the process ends before it has sent anything.
 */
const { server, site, ask, askCloud, mint, reconcile, stop } = await startServerOf(
  JSON.parse(process.argv[2] ?? ""),
);
for (const end of ["disconnect", "SIGTERM"])
  process.once(end, () => stop().then(() => process.exit()));
const body = await mint();
await reconcile(body);
await ask("POST ~/engine/reload");

/** Returns the call that uploads the file when it is posted again. */
async function approvedAttachCall(callID: string, ids: object) {
  const path = join(site, `${callID}.bin`);
  await writeFile(path, "");
  // Extends the empty file to 26,214,400 zero bytes, so no content has to be built in this
  // process, whose memory is measured.
  await truncate(path, 25 * 1024 * 1024);
  const call = { name: ATTACH, body: { messageId: "draft-1", path }, ...ids, callID };
  // The first post yields the filled body, and the approval is given for that. The call is
  // returned with the same ids, so that posting it again is the approved one.
  const { filledBody } = await ask(RELAY, call);
  await askCloud("/v1/mcp/approvals", { capability: ATTACH, body: filledBody });
  return call;
}

process.on("message", async () => {
  const { id: sessionID } = await ask("POST ~/opencode/session", {});
  const { info } = await ask<{ info: { id: string } }>(
    `POST ~/opencode/session/${sessionID}/message`,
    {
      model: { providerID: MODEL.provider, modelID: MODEL.model },
      parts: [{ type: "text", text: "hello" }],
    },
  );
  const ids = { sessionID, messageID: info.id };
  // All five calls are approved before the first memory reading, so the rise covers the uploads
  // alone.
  const calls = await Promise.all([..."abcde"].map((callID) => approvedAttachCall(callID, ids)));

  const before = process.memoryUsage.rss();
  let most = before;
  // Keeps the highest of the samples taken every 5 ms, since memory may have fallen again by the
  // end.
  const watch = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 5);
  const results = await Promise.all(calls.map((call) => ask(RELAY, call)));
  clearInterval(watch);
  // A refused upload would cost little memory and pass for a good result, so one failure throws
  // instead.
  const failed = results.find(({ isError, content }) => isError || !content);
  if (failed) throw new Error(JSON.stringify(failed));
  process.send?.((most - before) / 1024 / 1024);
});

const { opencodeBaseUrl, opencodeUsername, opencodePassword } = server.config;
process.send?.({
  url: server.url,
  site,
  workspaceId: server.config.workspaces[0]?.id,
  entry: body.config,
  engine: { url: opencodeBaseUrl, login: btoa(`${opencodeUsername}:${opencodePassword}`) },
});
