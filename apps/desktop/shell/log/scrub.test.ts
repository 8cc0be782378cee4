/*
 * Checks scrubLogText against a table of log lines, each paired with the text expected back, and
 * then against one very long line. Each row becomes its own test. A row with a single element must
 * come back unchanged, which guards ordinary addresses, paths and titles against being scrubbed
 * too eagerly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { scrubLogText } from "./scrub.ts";

/**
 * 40 characters, the shortest run that the last rule replaces. With one character fewer, or with a
 * slash or dot beside it, the run stays.
 */
const RUN = "A1b2".repeat(10);
/**
 * Stringified twice, so the quotes around keys and values arrive as \" and a quote inside a value
 * as \\\".
 */
const inString = (value: object) => JSON.stringify(JSON.stringify(value));

for (const [text, scrubbed = text] of [
  ["Proxy-Authorization: Basic a b\nnext", "Proxy-Authorization: [redacted]\nnext"],
  ["set-cookie=a=1; b=2\r\nnext", "set-cookie=[redacted]\r\nnext"],
  [inString({ "proxy-authorization": "Basic YTpi" }), '"{\\"proxy-authorization\\":[redacted]'],
  ["{ 'set-cookie': [\n 'a=1',\n 'b=2' ],\n n: 1 }", "{ 'set-cookie': [redacted]\n n: 1 }"],
  ["sent BEARER a.b/c= today", "sent BEARER [redacted] today"],
  ["at git+https://ann:p:w@host/x", "at git+https://[redacted]@host/x"],
  ["https://ann@host:8080/a@b"],
  ["/cb?state=1&code=abc&API_KEY=x y", "/cb?state=1&code=[redacted]&API_KEY=[redacted] y"],
  ['{"password":"a \\" b","user":"ann"}', '{"password":[redacted],"user":"ann"}'],
  [
    inString({ accessToken: 'a " b\\', user: "ann" }),
    '"{\\"accessToken\\":[redacted],\\"user\\":\\"ann\\"}"',
  ],
  ["{ password_hash : 'a b', n: 1 }", "{ password_hash : [redacted], n: 1 }"],
  [
    "{ user: 'ann', pass: 'a b' }, SMTP_PASS=c",
    "{ user: 'ann', pass: [redacted] }, SMTP_PASS=[redacted]",
  ],
  ["X_CREDENTIALS=abc;next", "X_CREDENTIALS=[redacted];next"],
  ["the password is hunter2, said Ann", "the password is [redacted], said Ann"],
  ["opened Secret Plans and /docs/secret plans"],
  ["zqt_a-b_c sk-12345678 sk-short", "[redacted] [redacted] sk-short"],
  [
    `ghp_${"a".repeat(16)} AKIA${"A".repeat(16)} xoxb-1234-5678`,
    "[redacted] [redacted] [redacted]",
  ],
  ["eyJabcdefgh eyJabcdefgh.abcdefgh.abcdefgh.", "eyJabcdefgh [redacted]."],
  [`key (${RUN})`, "key ([redacted])"],
  [`/data/${RUN}/x ${RUN}.txt ${RUN.slice(1)}`],
] as [string, string?][]) {
  test(`${JSON.stringify(text)} is logged as ${JSON.stringify(scrubbed)}`, () => {
    assert.equal(scrubLogText(text), scrubbed);
  });
}

// 2500 secrets pass the 1024 that redact gathers per chunk, so the line is joined from two full
// chunks and a rest of 452. A marker missing or doubled at a seam would fail here.
test("a line with thousands of secrets loses each of them, and nothing else", () => {
  const line = (value: string) => Array.from({ length: 2500 }, (_, at) => `token${at}=${value}`);
  assert.equal(scrubLogText(line("abc").join(" ")), line("[redacted]").join(" "));
});
