import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, before, test } from "node:test";
import { createTestContext } from "./fixture-context.ts";
import { createWebFetchTool } from "./web-fetch.ts";

const PAGE = `<html><head><title>Tea &amp; cake</title><style>p > a { color: red }</style></head>
<body><!-- <p>not seen</p> --><h2>Menu</h2><ul><li>Green&nbsp;tea</li>
<li><a class="x" href="/cake">Cake</a></li></ul><script>if (1 < 2) alert("no")</script></body></html>`;

const server = createServer((request, response) => {
  if (request.url === "/gone") response.writeHead(404).end("private words");
  else response.setHeader("content-type", "text/html; charset=utf-8").end(PAGE);
});
const addressOf = (path: string) =>
  `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
before(() => once(server.listen(0, "127.0.0.1"), "listening"));
after(() => {
  server.closeAllConnections();
  server.close();
});

test("a page is answered as its words, headings and links", async () => {
  const { output } = await createWebFetchTool().run(
    { url: addressOf("/") },
    createTestContext().context,
  );
  assert.equal(output, "Tea & cake\n\n## Menu\n\n- Green tea\n\n- [Cake](/cake)");
});

test("a status that is no success is a bare failure", async () => {
  const run = createWebFetchTool().run({ url: addressOf("/gone") }, createTestContext().context);
  await assert.rejects(run, { message: "The address answered with status 404." });
});
