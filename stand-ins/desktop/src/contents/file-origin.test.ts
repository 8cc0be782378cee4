/*
 * Serves a response that never ends and checks that the app's first page can read its first piece,
 * then that the same script is refused from a web page.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { runApp } from "../testing/run-app.ts";

test("a file: page reads the stream of a server without CORS; a web page can't", async (t) => {
  const server = createServer((request, response) => {
    // A preflight only names the authorization header and doesn't carry it, so it gets an empty
    // answer without CORS headers.
    if (request.headers.authorization) response.write("still open");
    else response.end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { inPage, inMain, stop } = await runApp();
  t.after(async () => {
    await stop();
    server.close().closeAllConnections();
  });

  const { port } = server.address() as AddressInfo;
  const readFirstPiece = `fetch("http://127.0.0.1:${port}/", { headers: { authorization: "a" } })
    .then((response) => response.body.pipeThrough(new TextDecoderStream()).getReader().read())
    .then(({ value }) => value, () => "refused")`;
  assert.equal(await inPage(readFirstPiece), "still open");

  const otherOrigin = `http://localhost:${port}/`;
  await inMain(({ BrowserWindow }, url) => BrowserWindow.fromId(1)!.loadURL(url), otherOrigin);
  assert.equal(await inPage(readFirstPiece), "refused");
});
