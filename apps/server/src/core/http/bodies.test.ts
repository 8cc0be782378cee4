/*
 * Exercises the body readers and query parsers, mostly by handing them Request objects built in
 * memory. One test goes through a real listener and a raw socket, because it concerns what happens
 * to the connection after a refusal. The tables pair each input with the result of several readers
 * or parsers, so that their differences show side by side.
 */
import assert from "node:assert/strict";
import { connect } from "node:net";
import { test } from "node:test";
import {
  parseOptionalBoolean,
  parseOptionalNonNegativeInteger,
  parseOptionalPositiveInteger,
  readBoundedBody,
  readBoundedTextBody,
  readJsonBody,
  readOptionalJsonBody,
} from "./bodies.ts";
import { serve } from "./listener.ts";

/**
 * A Request with a stream as its body must state duplex "half", or its constructor throws.
 */
const post = (body: RequestInit["body"], headers = {}) =>
  new Request("http://127.0.0.1/", { method: "POST", body, headers, duplex: "half" });

const bytes = (...values: number[]) => new Uint8Array(values);
/**
 * The byte 0xff can't occur in UTF-8. The quotes around it would make a JSON string, so the
 * encoding is all that is wrong.
 */
const INVALID_UTF8 = bytes(0x22, 0xff, 0x22);

test("a body is read up to its limit and not a byte further", async () => {
  let cancelled: unknown;
  const streamed = (...chunks: string[]) =>
    new ReadableStream({
      pull(controller) {
        const chunk = chunks.shift();
        if (chunk === undefined) controller.close();
        else controller.enqueue(Buffer.from(chunk));
      },
      cancel: (reason) => void (cancelled = reason),
    });
  const read = async (asked: Request) =>
    Buffer.from((await readBoundedBody(asked, 4, "file_too_large")).buffer).toString();
  const refused = { status: 413, code: "file_too_large", message: "Request body is too large" };

  assert.equal(await read(post(streamed("ab", "cd"))), "abcd");
  // "many" becomes NaN, so the declared length is ignored and the counted bytes decide; four of
  // them just fit.
  assert.equal(await read(post("abcd", { "Content-Length": "many" })), "abcd");
  assert.equal(await read(post(null)), "");
  // The declared 5 exceeds 4, so this is refused before reading, although the body has one byte.
  await assert.rejects(read(post("a", { "Content-Length": "5" })), refused);
  // The count goes from 2 to 5 at the second chunk, which passes the limit of 4 and cancels the
  // stream.
  await assert.rejects(read(post(streamed("ab", "cde", "f"))), refused);
  assert.equal(cancelled, "Request body exceeds size limit");
});

test("a client that sends too much gets the refusal, and its connection goes on", async (t) => {
  const listener = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch: async (asked) => {
      // The catch turns the refusal into a value, so its code can be sent back; a successful read
      // has no code and gives "read".
      const refusal = await readBoundedBody(asked, 4, "payload_too_large").catch((error) => error);
      return new Response(`<${refusal.code ?? "read"}>`);
    },
  });
  t.after(listener.stop);
  const chunk = `100000\r\n${"x".repeat(0x100000)}\r\n`; // 1 MiB, without a length for the whole
  // Eight chunks make 8 MiB against a limit of 4 bytes. With no Content-Length, the excess shows
  // only while reading.
  const long = `Transfer-Encoding: chunked\r\n\r\n${chunk.repeat(8)}0\r\n\r\n`;
  // Connection: close makes the server end the socket after this answer; toArray below waits for
  // that end.
  const short = "Content-Length: 4\r\nConnection: close\r\n\r\nabcd";
  const socket = connect(listener.port, "127.0.0.1");
  // Both requests go out without waiting for an answer, so the second can be read only once the
  // rest of the first is out of the way.
  for (const rest of [long, short]) socket.write(`POST / HTTP/1.1\r\nHost: a\r\n${rest}`);
  const answers = (await socket.setEncoding("latin1").toArray()).join("");
  assert.deepEqual(answers.match(/<.*?>/g), ["<payload_too_large>", "<read>"]);
});

test("JSON bodies: any value, or one refusal for whatever is none", async () => {
  const refused = { status: 400, code: "invalid_json", message: "Invalid JSON body" };
  // The optional reader turns blank text, null and arrays into {}, but still refuses broken JSON.
  // A leading byte order mark is dropped in decoding.
  for (const { body, json, optional } of [
    { body: '{"a":1}', json: { a: 1 }, optional: { a: 1 } },
    { body: '\ufeff{"a":1}', json: { a: 1 }, optional: { a: 1 } },
    { body: "null", json: null, optional: {} },
    { body: "[1]", json: [1], optional: {} },
    { body: " \n", json: refused, optional: {} },
    { body: "", json: refused, optional: {} },
    { body: "{", json: refused, optional: refused },
  ]) {
    for (const [read, expected] of [
      [readJsonBody, json],
      [readOptionalJsonBody, optional],
    ] as const) {
      if (expected === refused) await assert.rejects(read(post(body)), refused);
      else assert.deepEqual(await read(post(body)), expected);
    }
  }
  // The same bytes get different codes: the JSON reader decodes inside its parsing step, so a bad
  // encoding counts as invalid JSON there.
  await assert.rejects(readJsonBody(post(INVALID_UTF8)), refused);
  const message = "Invalid request body encoding";
  await assert.rejects(readBoundedTextBody(post(INVALID_UTF8)), { code: "invalid_body", message });
});

test("a body that breaks off is refused as such", async () => {
  // The rejected pull puts the stream into an error state, so the reader's next read rejects.
  const broken = new ReadableStream({ pull: () => Promise.reject(new Error("reset")) });
  const refused = { status: 400, code: "invalid_body", message: "Error reading request body" };
  await assert.rejects(readJsonBody(post(broken)), refused);
});

test("query values are judged when they are there", () => {
  // Keyed by function name, so the loop below can look up the message through parse.name.
  const refusals = {
    [parseOptionalBoolean.name]: "x must be a boolean",
    [parseOptionalNonNegativeInteger.name]: "x must be a non-negative integer",
    [parseOptionalPositiveInteger.name]: "x must be a positive integer",
  };
  // A column left out means that parser must refuse the value. Integers are read as parseInt does,
  // so " +12.9" gives 12 and "20rows" gives 20; "0" is refused only as a positive integer.
  for (const { value, boolean, nonNegative, positive } of [
    { value: null, boolean: undefined, nonNegative: undefined, positive: undefined },
    { value: " YES ", boolean: true },
    { value: "off", boolean: false },
    { value: "0", boolean: false, nonNegative: 0 },
    { value: "1", boolean: true, nonNegative: 1, positive: 1 },
    { value: " +12.9", nonNegative: 12, positive: 12 },
    { value: "20rows", nonNegative: 20, positive: 20 },
    { value: "-1" },
    { value: "" },
  ]) {
    for (const [parse, expected] of [
      [parseOptionalBoolean, boolean],
      [parseOptionalNonNegativeInteger, nonNegative],
      [parseOptionalPositiveInteger, positive],
    ] as const) {
      // Null is the exception: undefined is then the expected result and not a sign of refusal.
      if (value === null || expected !== undefined) assert.equal(parse(value, "x"), expected);
      else {
        const message = refusals[parse.name];
        assert.throws(() => parse(value, "x"), { status: 400, code: "invalid_query", message });
      }
    }
  }
});
