import assert from "node:assert/strict";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { test } from "node:test";
import { serve } from "../core/http/listener.ts";
import { callListener } from "./loopback-call.ts";

test("a call that is ended in the middle of its response throws the signal's reason", async (t) => {
  const unfinished = new ReadableStream({ start: (body) => body.enqueue(Buffer.from("{")) });
  const fetch = () => new Response(unfinished);
  const { port, stop } = await serve({ hostname: "127.0.0.1", port: 0, fetch });
  t.after(stop);
  const limit = new AbortController();
  const onHeaders = () => setImmediate(() => limit.abort(new Error("The time is up.")));
  subscribe("http.client.response.finish", onHeaders);
  t.after(() => unsubscribe("http.client.response.finish", onHeaders));

  const listener = { baseUrl: `http://127.0.0.1:${port}`, token: "token" };
  await assert.rejects(callListener(listener, "/", { signal: limit.signal }), /The time is up/);
});
