/*
 * Checks that `replaceFile` swaps content in as a whole: a success replaces whatever stood at the
 * path, and a failure leaves the old file as it was. Failures come from a `move` that rejects or
 * from data that breaks off halfway. The platform is passed in, so both kinds of answer can be
 * tested on one system.
 */
import assert from "node:assert/strict";
import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { after } from "node:test";
import { replaceFile } from "./replace-file.ts";

const root = await mkdtemp(join(tmpdir(), "replace-file-"));
after(() => rm(root, { recursive: true }));

test("a file is replaced whole, whatever the data, and a link is not written through", async () => {
  const other = join(root, "other");
  // As long as a name can be, in a script whose letters take three bytes.
  const path = join(root, "表".repeat(85));
  await writeFile(other, "other");
  await symlink(other, path);
  async function* chunks() {
    yield Buffer.from("a ");
    yield Buffer.from("stream");
  }
  for (const { data, text } of [
    { data: "a much longer text", text: "a much longer text" },
    { data: Buffer.from("bytes"), text: "bytes" },
    { data: chunks(), text: "a stream" },
  ]) {
    await replaceFile(path, data);
    assert.equal(await readFile(path, "utf8"), text);
  }
  // The first round replaced the link itself. Written through, `other` would hold the new text.
  assert.equal(await readFile(other, "utf8"), "other");
});

test("a failure leaves the old file and nothing beside it", async () => {
  const path = join(root, "kept");
  await writeFile(path, "old");
  const before = await readdir(root);
  const refusal = Object.assign(new Error("held"), { code: "EBUSY" });
  const move = () => Promise.reject(refusal);
  async function* breaking() {
    yield Buffer.from("half");
    throw refusal;
  }
  const fileLocked = { status: 409, code: "file_locked" };
  await assert.rejects(replaceFile(path, "new", { move, platform: "win32" }), fileLocked);
  await assert.rejects(replaceFile(path, "new", { move, platform: "linux" }), refusal);
  // The same error from the data keeps its form even for Windows, since only a failed move is
  // explained.
  await assert.rejects(replaceFile(path, breaking(), { platform: "win32" }), refusal);
  assert.equal(await readFile(path, "utf8"), "old");
  // A half-written temporary file would show up in this listing.
  assert.deepEqual(await readdir(root), before);
});
