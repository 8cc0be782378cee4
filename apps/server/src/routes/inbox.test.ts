/*
 * Tests a workspace's inbox over HTTP: storing uploads, making text copies of documents, listing,
 * downloading and removing. `runInbox` adds multipart uploads to the helpers of the file server,
 * and the tests then compare the answers with the folders on disk. Text copies are made in worker
 * threads of this same process, so some tests watch or time their steps through the process's
 * "worker" event. Tests with manual approvals must keep a request open while they decide on it.
 */
import assert from "node:assert/strict";
import { existsSync, rmSync } from "node:fs";
import { chmod, mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Worker } from "node:worker_threads";
import { fixture } from "../agent/attachment-extractors/testing/documents.ts";
import { type Items, MANUAL, runFileServer } from "./testing/file-server.ts";

/**
 * Refusals are cast to this type as well, and then hold `code` and `message` instead of a path.
 */
type Stored = Record<string, unknown> & {
  absolutePath: string;
  textCopy?: Record<string, unknown> & { path: string };
};

/**
 * An item's id is its path in the inbox as base64url, so "a.txt" is "YS50eHQ". That alphabet has
 * no slash, so a nested path fits into one segment of the address.
 */
const idOf = (path: string) => Buffer.from(path).toString("base64url");
/**
 * A minute of waiting keeps a slow machine from answering "pending" where a test expects the
 * finished copy.
 */
const PATIENT = { config: { textCopyWaitMs: 60_000 } };

/**
 * Settings that are passed in replace `PATIENT` as a whole, so a test that passes its own has to
 * set the wait itself if it needs one.
 */
async function runInbox(t: TestContext, files = {}, settings: object = PATIENT) {
  const server = await runFileServer(t, files, settings);
  async function post(body: FormData | string, query = "", headers = {}) {
    const response = await fetch(`${server.address}/workspace/${server.id}/inbox${query}`, {
      method: "POST",
      headers: { authorization: `Bearer ${server.config.token}`, ...headers },
      body,
    });
    return (await response.json()) as Stored;
  }
  function upload(
    name: string,
    content: string | Buffer,
    { path = "", query = "", type = "" } = {},
  ) {
    const form = new FormData();
    form.append("file", new Blob([Buffer.from(content)], { type }), name);
    // The field is sent even when blank, and a blank path falls through to the file's own name.
    form.append("path", path);
    return post(form, query);
  }
  return { ...server, post, upload };
}

test("an upload is stored under the query's path, the form's or its own name", async (t) => {
  const { upload, read, left } = await runInbox(t);
  // The query comes before the form, and the form before the name, with a blank value counting as
  // none. Each file holds its expected path as content, which tells the three apart.
  for (const [options, path] of [
    [{ query: "?path=reports/q1.txt", path: "form.txt" }, "reports/q1.txt"],
    [{ query: "?path=%20", path: "form.txt" }, "form.txt"],
    [{}, "dir/5 € 100%.txt"],
  ] as const) {
    const { absolutePath, ...stored } = await upload("dir/5 € 100%.txt", path, options);
    // The size is in bytes: the last path has 16 characters but 18 bytes, since "€" takes three. A
    // plain text file has no `textCopy` in its answer.
    assert.deepEqual(stored, { ok: true, path, bytes: Buffer.byteLength(path) });
    assert.equal(await readFile(absolutePath, "utf8"), path);
    const { body, headers } = await read(`GET inbox/${idOf(path)}`);
    assert.deepEqual([body, headers.get("content-type")], [path, "application/octet-stream"]);
    assert.deepEqual(await left(), [`Uploaded ${path} to inbox`]);
  }
});

test("an upload tells at once what became of its text copy", async (t) => {
  const { upload } = await runInbox(t);
  // The ending is matched in any case, and a stated mail type wins over the name "mail.pdf". A
  // document that can't be read is still stored, and its answer says why there is no text.
  for (const [name, content, type, expected] of [
    ["LEASE.PDF", fixture("lease.pdf"), "", { status: "ready", kind: "pdf" }],
    ["mail.pdf", "Subject: Hi\n\nText", "message/rfc822", { status: "ready", kind: "eml" }],
    ["noise.docx", "noise", "", { status: "unreadable", reason: "damaged, or not a Word file" }],
  ] as const) {
    assert.partialDeepStrictEqual((await upload(name, content, { type })).textCopy, expected);
  }
  // A text file, which is read as it is.
  assert.equal((await upload("Pose.msg", "float64 x")).textCopy, undefined);
});

test("a text copy that takes longer than the wait is pending", async (t) => {
  // With no time to wait, the answer comes before the worker can finish.
  const { upload } = await runInbox(t, {}, { config: { textCopyWaitMs: 0 } });
  assert.deepEqual((await upload("a.docx", "noise")).textCopy, { status: "pending", kind: "docx" });
});

test("files attached together are read in turn, since each takes a worker's memory", async (t) => {
  const { upload } = await runInbox(t);
  let [running, most] = [0, 0];
  // Node emits "worker" on the process for each new thread, so this sees the server's threads
  // without a hook in its code.
  function count(worker: Worker) {
    running += 1;
    most = Math.max(most, running);
    worker.once("exit", () => {
      running -= 1;
    });
  }
  process.on("worker", count);
  // The listener sits on the process and would otherwise go on counting in later tests.
  t.after(() => process.off("worker", count));
  // Each file has different bytes, so that none can make do with the text copy of another.
  await Promise.all([1, 2, 3, 4, 5, 6].map((number) => upload(`${number}.docx`, `${number}`)));
  // The next one may start while the last one's thread is still ending.
  assert.ok(most === 1 || most === 2, `${most} at once`);
});

test("a removal takes the text copy along, unless a chat keeps the same bytes", async (t) => {
  const { upload, write } = await runInbox(t);
  const bytes = fixture("harvest.xlsx");
  const copy = dirname((await upload("a.xlsx", bytes)).textCopy?.path ?? "");
  // The same bytes under another name share the copy, which may go only with the last file that
  // holds them.
  await upload("b.xlsx", bytes);
  // A chat's folder lies beside the folder of the copy, so a file put there counts as one that a
  // chat keeps.
  const chat = join(dirname(copy), "chat");
  await mkdir(chat);
  await writeFile(join(chat, "kept.xlsx"), bytes);
  assert.deepEqual((await write(`DELETE inbox/${idOf("a.xlsx")}`)).body, {
    ok: true,
    path: "a.xlsx",
  });
  // Both b.xlsx and the chat still hold the bytes. Once the chat's folder and b.xlsx are gone,
  // only the empty parent folder may be left.
  assert.ok(existsSync(copy));
  await rm(chat, { recursive: true });
  await write(`DELETE inbox/${idOf("b.xlsx")}`);
  assert.deepEqual(await readdir(join(copy, "../.."), { recursive: true }), ["chat-attachments"]);
});

test("a removal leaves no empty folder, but the inbox and what else it holds", async (t) => {
  const { upload, write } = await runInbox(t);
  const inbox = dirname((await upload("kept.txt", "x")).absolutePath);
  await upload("a.txt", "x", { path: "deep/er/a.txt" });
  await upload("b.txt", "x", { path: "deep/b.txt" });
  const left = async (removed: string) => {
    await write(`DELETE inbox/${idOf(removed)}`);
    return (await readdir(inbox, { recursive: true })).sort();
  };
  // deep/er goes since it is empty, but deep stays for b.txt. The next removal takes deep as well,
  // and the last one leaves the inbox itself, or listing it would fail.
  assert.deepEqual(await left("deep/er/a.txt"), ["deep", "deep/b.txt", "kept.txt"]);
  assert.deepEqual(await left("deep/b.txt"), ["kept.txt"]);
  assert.deepEqual(await left("kept.txt"), []);
});

test("a file that is removed while it is read leaves no text copy", async (t) => {
  const { upload } = await runInbox(t);
  // Stores the file once to learn its path. The upload below replaces it there.
  const { absolutePath } = await upload("a.docx", "noise");
  // Deletes the upload the moment the worker reports its text, between the reading and the answer.
  // The listener is added only now, so that it meets the second upload's worker and not the
  // first's.
  const remove = (worker: Worker) => void worker.once("message", () => rmSync(absolutePath));
  process.once("worker", remove);
  const { textCopy } = await upload("a.docx", fixture("lease.docx"));
  assert.equal(textCopy?.["status"], "ready");
  // The answer still says "ready", but the copy must not outlive the file it was made from.
  assert.ok(!existsSync(textCopy.path));
});

test("the older inbox is read behind the newer one, and never through a link", async (t) => {
  const older = ".opencode/ombrelay/inbox";
  const server = await runInbox(t, {
    [`${older}/both.txt`]: "old",
    [`${older}/old.txt`]: "old",
    // The agent reads the project's own documents there, which nobody attached.
    [`${older}/document-copies/lease.txt`]: "copy",
  });
  await server.upload("both.txt", "newer");
  const listed = async () =>
    ((await server.read("GET inbox")).body["items"] as Items).map(
      ({ name, size }) => `${name} ${size}`,
    );
  // A name in both inboxes is listed once, with the newer file's 5 bytes instead of the older
  // one's 3.
  assert.deepEqual(await listed(), ["both.txt 5", "old.txt 3"]);
  const download = async (path: string) => (await server.read(`GET inbox/${idOf(path)}`)).body;
  assert.deepEqual([await download("both.txt"), await download("old.txt")], ["newer", "old"]);
  assert.equal((await download("none"))["code"], "inbox_item_not_found");
  assert.equal((await download("../x"))["code"], "invalid_inbox_item");

  // The older inbox is now a link to a folder that does hold secret.md, so the refusals below
  // can't come from a missing file. The newer inbox must go on working.
  await server.linkOut(older);
  assert.deepEqual(await listed(), ["both.txt 5"]);
  assert.equal((await download("secret.md"))["code"], "invalid_path");
  assert.equal(
    (await server.write(`DELETE inbox/${idOf("secret.md")}`)).body["code"],
    "invalid_path",
  );
});

/**
 * Either false, or the reason that the test runner prints. Root can read a file whatever its mode
 * is.
 */
const skip = process.getuid?.() === 0 && "to root no file is closed";

test("attachments that may not be read don't vanish, and say what opens them", {
  skip,
}, async (t) => {
  const { upload, read } = await runInbox(t);
  const inbox = dirname((await upload("a.txt", "x")).absolutePath);
  await upload("b.txt", "x", { path: "sub/b.txt" });
  // Takes the path out of the command that the message suggests, or gives undefined when there is
  // none.
  const opener = async (route: string) =>
    /chmod u\+rwX '(.+)'/.exec(String((await read(route)).body["message"]))?.[1];

  await chmod(join(inbox, "a.txt"), 0);
  await chmod(join(inbox, "sub"), 0);
  const items = (await read("GET inbox")).body["items"] as Items;
  // The closed folder stands in the list itself, because the files in it can't be seen.
  assert.deepEqual(items.map(({ path }) => path).sort(), ["a.txt", "sub"]);
  assert.equal(await opener(`GET inbox/${idOf("a.txt")}`), join(inbox, "a.txt"));
  assert.equal(await opener(`GET inbox/${idOf("sub")}`), join(inbox, "sub"));
  await chmod(join(inbox, "sub"), 0o700);
  await chmod(inbox, 0);
  assert.equal(await opener("GET inbox"), inbox);
  // The rights are given back, as a closed folder can't be emptied when it is to be removed.
  await chmod(inbox, 0o700);
});

test("a folder swapped for a link during the approval is neither written nor removed from", async (t) => {
  const server = await runInbox(t, {}, MANUAL);
  // The upload is answered only after its approval, so the two have to run together.
  const [stored] = await Promise.all([server.upload("sub/secret.md", "x"), server.decide("allow")]);
  const sub = dirname(stored.absolutePath);
  const removing = server.write(`DELETE inbox/${idOf("sub/secret.md")}`);
  const uploading = server.upload("sub/new/x.md", "x");
  const waiting = async () =>
    (await server.ask("GET /approvals", { as: "host" })).body["items"] as Items;
  // Both requests must be waiting before the folder is swapped. A request that came later would be
  // refused at its first check and prove nothing about the wait.
  while ((await waiting()).length < 2);
  await rm(sub, { recursive: true });
  // A junction is a folder link that Windows allows without special rights; elsewhere the type is
  // ignored. The outside folder also has a secret.md, which a removal through the link would hit.
  await symlink(server.outside, sub, "junction");
  await server.decide("allow");
  await server.decide("allow");
  const codes = [(await removing).body["code"], (await uploading)["code"]];
  assert.deepEqual(
    [codes, await readdir(server.outside)],
    [["invalid_path", "invalid_path"], ["secret.md"]],
  );
});

test("bad uploads are refused, and a switched-off inbox is empty", async (t) => {
  const { post, upload, read } = await runInbox(t);
  t.mock.method(console, "error", () => {});
  const noFile = new FormData();
  // A text field under the right name isn't a file.
  noFile.append("file", "text");
  // The body stops in the middle of the file, without the closing boundary.
  const cut = '--b\r\nContent-Disposition: form-data; name="file"; filename="a"\r\n\r\nhalf';
  assert.equal((await post("x"))["message"], "Expected multipart/form-data");
  assert.equal((await post(noFile))["code"], "file_required");
  const multipart = { "content-type": "multipart/form-data; boundary=b" };
  assert.equal((await post(cut, "", multipart))["code"], "internal_error");
  assert.equal((await upload("../x", ""))["message"], "Path traversal is not allowed");
  // The name of the folder for chat attachments is reserved in any case.
  assert.match(String((await upload("Chat-Attachments", ""))["message"]), /a folder of that name/);
  assert.deepEqual((await read("GET inbox")).body, { items: [] });

  // Registered before the variables are set, so that a failed assertion can't leave them to later
  // tests.
  t.after(() => delete process.env.OMBRELAY_INBOX_MAX_BYTES);
  t.after(() => delete process.env.OMBRELAY_INBOX_ENABLED);
  process.env.OMBRELAY_INBOX_MAX_BYTES = "1000";
  // The file alone is just at the limit, but the form around it makes the request larger than 1000
  // bytes.
  assert.equal((await upload("a.txt", "x".repeat(1000)))["code"], "file_too_large");
  // Stored so that the empty list below comes from the switch and not from an empty inbox.
  await upload("a.txt", "x");
  process.env.OMBRELAY_INBOX_ENABLED = "off";
  assert.deepEqual((await read("GET inbox")).body, { items: [] });
  assert.equal((await read(`GET inbox/${idOf("a.txt")}`)).body["code"], "inbox_disabled");
  assert.equal((await upload("a.txt", "x"))["code"], "inbox_disabled");
});
