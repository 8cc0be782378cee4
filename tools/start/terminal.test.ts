/*
 * Runs three overlapping questions through one terminal on in-memory streams, to check that they
 * show in order, that early or abandoned typing doesn't reach a later question, and that control
 * characters are shown escaped.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { PassThrough } from "node:stream";
import { test } from "node:test";
import { createTerminal } from "./terminal.ts";

test("questions take turns, and each is answered by what is typed after it shows", async () => {
  const [stdin, stdout] = [1, 2].map(() => Object.assign(new PassThrough(), { isTTY: true }));
  assert.ok(stdin && stdout);
  let screen = "";
  stdout.on("data", (text) => (screen += text));
  const shown = async (question: string) => {
    while (!screen.includes(question)) await once(stdout, "data");
  };
  const terminal = createTerminal({ stdin, stdout });
  const { signal } = new AbortController();
  const stopped = new AbortController();

  stdin.write("yes\n");
  const first = terminal.ask("May it read?", signal);
  const second = terminal.ask("May it write?", stopped.signal);
  const third = terminal.ask("Which\x1b[2K file?", signal);
  await shown("May it read?");
  stdin.write("no\n");
  assert.equal(await first, "no");
  await shown("May it write?");
  // No newline follows, so the question is still open when the signal fires. These letters must
  // not turn up in the third answer, which is expected to be empty.
  stdin.write("yes");
  stopped.abort();
  await assert.rejects(second, { name: "AbortError" });
  await shown("Which\\u{1b}[2K file?");
  stdin.write("\n");
  assert.equal(await third, "");
});
