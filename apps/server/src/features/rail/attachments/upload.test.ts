/*
 * Runs uploadAttached against a real HTTP server on this computer and checks attachFacts on plain
 * data. Each upload case puts its answer in the shared `reply`, sets `tries` to zero, uploads
 * three bytes and compares the sentence, the error flag and the number of requests. Since the
 * cases share these two variables, they must run one after another.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, test } from "node:test";
import { textResult } from "../../../agent/connectors/capability-calls.ts";
import { attachFacts } from "./draft-facts.ts";
import { uploadAttached } from "./upload.ts";

let reply = { status: 0, body: {} };
let tries = 0;
const server = createServer((request, response) => {
  tries += 1;
  request.resume();
  // The location header goes with every answer. If the upload followed the 307, the request to
  // /elsewhere would be counted as a second try.
  response.writeHead(reply.status, { location: "/elsewhere" }).end(JSON.stringify(reply.body));
});
await once(server.listen(0, "127.0.0.1"), "listening");
after(() => server.close().closeAllConnections());
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
/**
 * The ticket holds an encoded slash, so that it has two spellings, se%2Fcret and se/cret, and both
 * must be scrubbed.
 */
const ADDRESS = `${origin}/attachment?ticket=se%2Fcret`;

const BUSY = { status: 503, body: { error: "busy" } };

type Case = Partial<typeof reply & { url: string; catalogue: string; expiresAt: string }>;

/**
 * The last column counts the requests that reach the server. It is 0 where the ticket is refused
 * before the file is read, and 3 for a busy server: the first try and one after each of the two
 * waits. A ticket that expired in 2001 still gets its first try, but no second.
 */
const CASES: [what: string, given: Case, said: RegExp, tries: number][] = [
  ["another connection", { catalogue: "tickets" }, /is not the Microsoft 365 connection/, 0],
  ["another origin", { url: "https://other.example/attachment" }, /does not send files to/, 0],
  ["another path", { url: `${origin}/attachment/` }, /does not send files to/, 0],
  ["a user name", { url: ADDRESS.replace("//", "//ada@") }, /does not send files to/, 0],
  ["a redirect", { status: 307 }, /sent the file somewhere else/, 1],
  ["a 408", { status: 408 }, /took too long/, 1],
  ["a server that stays busy", BUSY, /busy with other files/, 3],
  [
    "busy past the ticket's end",
    { ...BUSY, expiresAt: "2001-01-01T00:00:00Z" },
    /busy with other/,
    1,
  ],
  [
    "a 201 without the file",
    { status: 201 },
    /didn't confirm the file \(201\)\. It may be on the draft/,
    1,
  ],
  ["a gateway that lost its server", { status: 502 }, /\(502\)\. It may be on the draft/, 1],
  [
    "a message that repeats the ticket",
    { status: 400, body: { message: `No ${ADDRESS}, se/cret or se%2Fcret.` } },
    /^No \[address\], \[address\] or \[address\]\. Nothing was attached\.$/,
    1,
  ],
];

for (const [what, given, said, expectedTries] of CASES) {
  test(`an upload is refused for ${what}`, async () => {
    const {
      url = ADDRESS,
      catalogue = "microsoft-365",
      expiresAt,
      status = 500,
      body = {},
    } = given;
    reply = { status, body };
    tries = 0;
    const ticket = textResult(JSON.stringify({ upload: { url, expiresAt } }));
    const { isError, content } = await uploadAttached({
      result: { ...ticket, _meta: { "brivane/catalogue": catalogue } },
      name: "a.txt",
      readFile: async () => new Blob(["abc"]),
      settings: { attachmentUploadOrigin: origin, attachmentBusyBackoffMs: [1, 1] },
    });
    assert.match(content[0]?.text ?? "", said);
    assert.deepEqual([isError, tries], [true, expectedTries]);
  });
}

test("a file replaces an attachment of its name, but not an inline picture", () => {
  const inputs = { messageId: "d", path: "/site/a.png", name: "a.png", size: 1, contentType: "" };
  const onDraft = [
    { name: "a.png", size: 25 * 1024 * 1024, isInline: true },
    { name: "A.PNG", size: 100 },
  ];
  // A.PNG matches without regard to case, so its 100 bytes leave the sum. The inline picture stays
  // and the new file adds 1 byte, which is just over the limit.
  assert.deepEqual(attachFacts(inputs, onDraft).draft, {
    replaces: true,
    replacedName: "A.PNG",
    totalBytes: 25 * 1024 * 1024 + 1,
    tooBig: true,
  });
});
