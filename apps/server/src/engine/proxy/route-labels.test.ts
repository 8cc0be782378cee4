/*
 * Checks how a proxied call gets its labels: from the segments of its path, from an engine's
 * failed answer, and from an error thrown on the way. Each row of a table becomes a test of its
 * own, registered while the module loads. The functions are called directly on Response and Error
 * objects built in memory, so no engine has to run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DISK_FULL_MESSAGE, DRIVE_FAILS_MESSAGE } from "@ombrelay/foundation/files/disk-full";
import { engineFailureType, engineRouteOf, readEngineError } from "./route-labels.ts";

for (const [path, template] of [
  ["session/status", "/session/status"],
  ["session/ses_1", "/session/:id"],
  ["session/ses_1/message/msg_1/part/prt_1", "/session/:id/message/:id/part/:id"],
  ["session/ses_1/secret.txt", "/other"],
  ["project/git/init", "/project/git/init"],
  ["vcs", "/vcs"],
  ["vcs/a/b", "/vcs/*"],
  ["tui", "/other"],
  ["mcp/files/auth", "/mcp/:id/auth"],
  ["mcp/files/auth/callback", "/mcp/:id/auth/*"],
  ["global/health/more", "/other"],
  ["", "/other"],
] as const) {
  test(`the engine path "${path}" is recorded as ${template}`, () => {
    assert.equal(engineRouteOf(path.split("/").filter(Boolean)), template);
  });
}

// A name counts only if it is a plain identifier, so the space in "my secret" leads to
// "engine_500". The last two rows stay unread: one isn't JSON, the other declares 9000 bytes, over
// the limit of 8192.
for (const { status = 500, type = "application/json", length, body, named, isRead = true } of [
  { body: '{"name":"NotFoundError","data":{"message":"secret"}}', named: "NotFoundError" },
  { body: '{"name":"my secret"}', named: "engine_500" },
  { body: "[]", named: "engine_500" },
  { status: 502, type: "text/html", body: "<html>", named: "engine_502", isRead: false },
  { status: 503, length: 9000, body: '{"name":"A"}', named: "engine_503", isRead: false },
]) {
  test(`an engine answer ${status} with ${body} is recorded as ${named} and passed on`, async () => {
    // Without a length no header is set, which the reader counts as 0 and so as short.
    const headers = { "content-type": type, ...(length && { "content-length": String(length) }) };
    const answer = new Response(body, { status, headers });
    const read = await readEngineError(answer);
    assert.deepEqual([read.type, read.response.status], [named, status]);
    // Reading uses up a body, so an answer that was read comes back as a new Response, and an
    // unread one as the same object.
    assert.equal(read.response === answer, !isRead);
    assert.equal(read.response.headers.get("content-type"), type);
    assert.equal(await read.response.text(), body);
  });
}

for (const [said, advice] of [
  ["database or disk is full", DISK_FULL_MESSAGE],
  ["disk I/O error", DRIVE_FAILS_MESSAGE],
]) {
  test(`an engine that says "${said}" says what to do, too`, async () => {
    const body = { name: "UnknownError", data: { message: said, ref: 1 } };
    const { response } = await readEngineError(Response.json(body, { status: 500 }));
    const message = `${advice} (${said})`;
    // Only the message inside "data" changes. The name and fields such as "ref" must survive the
    // rewriting.
    assert.deepEqual(await response.json(), { ...body, data: { message, ref: 1 } });
  });
}

/**
 * Folds from the right, so the last code becomes the innermost cause: failing("A", "B") is an
 * error A caused by B.
 */
const failing = (...codes: string[]) =>
  codes.reduceRight<Error | undefined>(
    (cause, code) => Object.assign(new Error("secret", { cause }), { code }),
    undefined,
  );

// Only the error and three causes behind it are looked at. The third level still counts, the fifth
// doesn't. A timeout is looked for before a lost connection, and the client's leaving before both.
for (const { why, error, isClientAborted = false, word } of [
  { why: "refused", error: failing("", "", "ECONNREFUSED"), word: "engine_unreachable" },
  {
    why: "refused for a reason too deep",
    error: failing("", "", "", "", "ECONNREFUSED"),
    word: "engine_error",
  },
  {
    why: "late, then reset",
    error: failing("UND_ERR_HEADERS_TIMEOUT", "ECONNRESET"),
    word: "engine_timeout",
  },
  { why: "aborted", error: new DOMException("", "AbortError"), word: "client_aborted" },
  {
    why: "refused after the client left",
    error: failing("ECONNREFUSED"),
    isClientAborted: true,
    word: "client_aborted",
  },
  { why: "ended by a mere text", error: "ECONNREFUSED", word: "engine_error" },
]) {
  test(`a call to the engine that was ${why} is recorded as ${word}`, () => {
    assert.equal(engineFailureType(error, isClientAborted), word);
  });
}
