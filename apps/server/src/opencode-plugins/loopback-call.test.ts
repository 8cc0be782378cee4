/*
 * Runs `callListener` and `projectIdOf` against a real HTTP server on the loopback address. Port 0
 * lets the system pick a free port for each test, and `t.after` stops the server even when an
 * assertion fails.
 */
import assert from "node:assert/strict";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { serve } from "../core/http/listener.ts";
import { callListener, projectIdOf } from "./loopback-call.ts";

test("a call that is ended in the middle of its response throws the signal's reason", async (t) => {
  const unfinished = new ReadableStream({ start: (body) => body.enqueue(Buffer.from("{")) });
  const fetch = () => new Response(unfinished);
  const { port, stop } = await serve({ hostname: "127.0.0.1", port: 0, fetch });
  t.after(stop);
  const limit = new AbortController();
  // The channel reports the response's headers before `callListener` handles them, so the abort
  // waits one turn. By then the call is reading a body that never ends, and the failure must come
  // from there.
  const onHeaders = () => setImmediate(() => limit.abort(new Error("The time is up.")));
  subscribe("http.client.response.finish", onHeaders);
  t.after(() => unsubscribe("http.client.response.finish", onHeaders));

  const listener = { baseUrl: `http://127.0.0.1:${port}`, token: "token" };
  await assert.rejects(callListener(listener, "/", { signal: limit.signal }), /The time is up/);
});

test("a chat's project is found by any path of its folder, and is none of another computer", async (t) => {
  const folder = await temporaryFolder(t);
  const link = join(await temporaryFolder(t), "link");
  await symlink(folder, link, "junction");
  // "far" has the very path that is looked up, yet must lose as remote; "here" matches only once
  // its link is resolved.
  const items = [
    { id: "far", path: folder, workspaceType: "remote" },
    { id: "here", path: link, workspaceType: "local" },
  ];
  const fetch = () => Response.json({ items });
  const { port, stop } = await serve({ hostname: "127.0.0.1", port: 0, fetch });
  t.after(stop);
  const env = { OMBRELAY_SERVER_URL: `http://127.0.0.1:${port}` };
  assert.equal(await projectIdOf(folder, { env }), "here");
  await assert.rejects(projectIdOf(join(folder, ".."), { env }), /none of the app's projects/);
});
