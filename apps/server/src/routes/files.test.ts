/*
 * Runs the routes for a workspace's files against a running server and checks both the answers and
 * what is on disk afterwards. Each test starts its own server through `runFileServer`, with the
 * files it needs. Requests through `read` and `write` name a route below the test's workspace,
 * while `ask` takes the full path and, where it matters, who is asking. Failures are compared as
 * one line of status, code and message, so a refusal for another reason doesn't pass.
 */
import assert from "node:assert/strict";
import { chmod, mkdir, open, readdir, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { auditLogPath } from "../core/changes/audit-log.ts";
import { MANUAL, runFileServer } from "./testing/file-server.ts";

/**
 * A missing file gives "404 file_not_found: File not found". A success without a code gives
 * "undefined" in that place, so it can't pass for a refusal.
 */
const outcome = ({ status, body }: { status: number; body: Record<string, unknown> }) =>
  `${status} ${body["code"]}: ${body["message"]}`;

test("text is decoded, and offered for editing only when a save would keep its characters", async (t) => {
  const { read, write, textOf } = await runFileServer(t, {
    "marked.md": "\ufeffå",
    "excel.csv": Buffer.from([0x80, 0xe5]),
    "wide.txt": Buffer.from("\ufeffå", "utf16le"),
    "big-endian.txt": Buffer.from("\ufeffå", "utf16le").swap16(),
    "broken.md": Buffer.concat([Buffer.from("åäö"), Buffer.from([0xe5])]),
    "empty.txt": "",
  });
  // Only bytes that are valid UTF-8 can be edited. A UTF-8 mark stays in the content, so that a
  // save writes it back, while the UTF-16 marks are dropped. In excel.csv, 0x80 and 0xe5 are read
  // as "€å", and the lone 0xe5 that ends broken.md becomes U+FFFD.
  for (const [path, content, editable] of [
    ["marked.md", "\ufeffå", true],
    ["excel.csv", "€å", false],
    ["wide.txt", "å", false],
    ["big-endian.txt", "å", false],
    ["broken.md", "åäö\ufffd", false],
    ["empty.txt", "", true],
  ] as const) {
    const { body } = await read(`GET files/content?path=${path}`);
    assert.deepEqual([body["content"], body["editable"]], [content, editable], path);
    // The content goes back just as it was read. With `force` no version is needed, so a refusal
    // can only come from the encoding.
    const saved = await write("POST files/content", { path, content, force: true });
    assert.equal(saved.body["code"], editable ? undefined : "not_utf8", path);
  }
  assert.equal(await textOf("marked.md"), "\ufeffå");
  // Raw bytes may replace a file that the text route refuses. The result shows how the base64 is
  // read: "-" counts as a digit, the line break and "!" are skipped, and what follows the padding
  // is dropped, so "fn5-" gives "~~~" and "YQ==" gives "a".
  await write("POST files/raw", { path: "excel.csv", dataBase64: "fn5-\n!YQ==YQ" });
  assert.equal(await textOf("excel.csv"), "~~~a");
});

test("a remote workspace's path opens no folder of this computer", async (t) => {
  const { ask, config, site, textOf } = await runFileServer(t, { "diary.md": "mine" });
  // The remote workspace has the path of the local folder that holds diary.md, so a route that
  // skipped the check would find a real file.
  const far = { id: "far", name: "", path: site, preset: "remote", workspaceType: "remote" };
  config.workspaces.push(far);
  for (const [route, body] of [
    ["GET files/content?path=diary.md"],
    ["GET files/raw?path=diary.md"],
    ["POST files/content", { path: "diary.md", content: "theirs", force: true }],
    ["POST files/sessions", {}],
    ["POST artifacts/resolve", { targets: ["diary.md"] }],
    ["GET inbox"],
  ] as const) {
    // Only the first blank is replaced, the one between method and path: "GET inbox" becomes "GET
    // /workspace/far/inbox".
    const answered = await ask(route.replace(" ", " /workspace/far/"), { body });
    const refused = "403 workspace_unauthorized: This workspace's folder is on another computer.";
    assert.equal(outcome(answered), refused, route);
  }
  assert.equal(await textOf("diary.md"), "mine");
});

test("a file that its synced folder can't fetch now is named, as text and as bytes", async (t) => {
  const { read, site } = await runFileServer(t, { "a.md": "text" });
  // The handle is opened only to reach its prototype. Mocking `read` and `readFile` there makes
  // them fail for the server's own handles too, as it runs in this process.
  const file = await open(join(site, "a.md"));
  await file.close();
  const failure = Object.assign(new Error("EIO: i/o error, read"), { code: "EIO" });
  for (const method of ["read", "readFile"] as const) {
    t.mock.method(Object.getPrototypeOf(file), method, () => Promise.reject(failure));
  }
  for (const route of ["content", "raw"]) {
    const answered = outcome(await read(`GET files/${route}?path=a.md`));
    assert.match(answered, /^500 drive_away: .+a\.md can't be reached now/, route);
  }
});

test("a project's folder that is gone is named, and a save doesn't make it anew", async (t) => {
  const { read, write, ask, site } = await runFileServer(t);
  // The session has to be opened while the folder still exists, so that the later operation gets
  // past the session lookup and fails on the folder itself.
  const { body } = await write("POST files/sessions", {});
  const { id } = body["session"] as { id: string };
  await rm(site, { recursive: true });
  const gone = "404 folder_not_found: The folder no longer exists";
  assert.equal(outcome(await write("POST files/content", { path: "a.md", content: "" })), gone);
  const operations = [{ type: "mkdir", path: "a" }];
  const made = await ask(`POST /files/sessions/${id}/ops`, { as: "window", body: { operations } });
  assert.equal(outcome(made), gone);
  // A read reports the missing file, but names the project's folder as the cause. The start is
  // compared as plain text, since a path may hold characters that mean something in a pattern.
  const missing = outcome(await read("GET files/content?path=a.md"));
  assert.equal(missing.startsWith(`404 file_not_found: ${site} can't be reached now.`), true);
  await assert.rejects(stat(site), { code: "ENOENT" });
});

test("a name that begins with a blank, as to be sorted first, isn't taken for the one without", async (t) => {
  const files = { " Plan.md": "first", "Plan.md": "other", " Urgent/a.md": "a" };
  const { id, ask, read, write, site } = await runFileServer(t, files);
  const contentOf = async (path: string) =>
    (await read(`GET files/content?path=${encodeURIComponent(path)}`)).body["content"];
  assert.deepEqual(await Promise.all(Object.keys(files).map(contentOf)), Object.values(files));

  await write("POST files/content", { path: " Urgent/new.md", content: "new" });
  const body = {};
  const opened = await ask(`POST /workspace/${id}/files/sessions`, { as: "window", body });
  const session = `/files/sessions/${(opened.body["session"] as { id: string }).id}`;
  const remove = { type: "delete", path: " Plan.md" };
  // The first batch deletes " Plan.md" and then asks for it again, and the second batch asks once
  // more. Neither repeat may fall back to "Plan.md", which has to be in the listing below.
  for (const operations of [[remove, remove], [remove]]) {
    await ask(`POST ${session}/ops`, { as: "window", body: { operations } });
  }
  const found = await readdir(site, { recursive: true });
  assert.deepEqual(
    found.toSorted(),
    [" Urgent", "Plan.md", ...["a.md", "new.md"].map((name) => join(" Urgent", name))].toSorted(),
  );
});

test("every spelling of a path names one file, and none leads out of the project", async (t) => {
  // big.txt is one byte over 5,000,000, and dir.md is a folder whose name looks like a text file.
  const files = { "a/b.md": "b", "big.txt": "x".repeat(5_000_001), "dir.md/x": "" };
  const { read, write, linkOut, outside } = await runFileServer(t, files);
  await linkOut("out");
  const get = (route: string, path: string) =>
    read(`GET files/${route}?path=${encodeURIComponent(path)}`);
  // The outer blanks of the last spelling are dropped because no folder " a" exists. Where such a
  // name does exist, the blank counts, as the test before this one shows.
  for (const path of ["\\a\\b.md", "/a/b.md", "./a/b.md", " a//b.md/ "]) {
    assert.equal((await get("content", path)).body["path"], "a/b.md");
  }
  const leaves = "400 invalid_path: Path leaves the workspace through a link";
  // "a/../a/b.md" would end inside the project and is refused all the same. "a.png" doesn't exist,
  // yet it is answered by its type, so that check comes before the lookup.
  for (const [route, path, expected] of [
    ["content", " ", "400 invalid_path: Path is required"],
    ["content", "a\0.md", "400 invalid_path: Path contains null byte"],
    ["content", "a/../a/b.md", "400 invalid_path: Path traversal is not allowed"],
    ["content", "a.png", "400 invalid_path: Only supported text artifact files can be read inline"],
    ["content", "dir.md", "404 file_not_found: File not found"],
    ["content", "big.txt", "413 file_too_large: File exceeds size limit"],
    ["content", "out/secret.md", leaves],
    ["raw", "out/secret.md", leaves],
    ["stat", "out/secret.md", leaves],
    ["raw", "none", "404 file_not_found: File not found"],
  ] as const) {
    assert.equal(outcome(await get(route, path)), expected, `${route} ${path}`);
  }
  // The limit counts bytes, not characters: 2,500,001 times "å" is 5,000,002 bytes in UTF-8.
  for (const [body, expected] of [
    [{ path: "out/new.md", content: "" }, leaves],
    [{ path: "dir.md", content: "" }, "400 invalid_path: Path must point to a file"],
    [
      { path: "a/b.md/c.md", content: "" },
      "400 invalid_path: Path goes through a file, which can't hold other files",
    ],
    [{ path: "n.md", content: 1 }, "400 invalid_payload: content must be a string"],
    [
      { path: "n.md", content: "å".repeat(2_500_001) },
      "413 file_too_large: File exceeds size limit",
    ],
  ] as const) {
    assert.equal(outcome(await write("POST files/content", body)), expected);
  }
  assert.deepEqual(await readdir(outside), ["secret.md"]);
  // A missing file is an error for content and raw, but a normal answer for stat.
  assert.deepEqual((await get("stat", "none")).body, { ok: true, path: "none", exists: false });
  assert.equal((await get("stat", "a")).body["kind"], "dir");
  // The size limit holds for text only, so the file refused above comes whole as bytes.
  assert.equal(String((await get("raw", "big.txt")).body).length, 5_000_001);
});

test("bytes come with their type, and with a name that any header can carry", async (t) => {
  const { read } = await runFileServer(t, { "5 € (it's).PNG": "png", "empty.bin": "" });
  const { headers, body } = await read(
    `GET files/raw?path=${encodeURIComponent("5 € (it's).PNG")}`,
  );
  // The encoded name carries "€" as its UTF-8 bytes E2 82 AC and escapes the brackets and the
  // apostrophe too. The plain name after it has "_" for "€". The type is found although the ending
  // is in capitals.
  assert.deepEqual(
    [body, headers.get("content-type"), headers.get("content-disposition")],
    [
      "png",
      "image/png",
      `inline; filename*=UTF-8''5%20%E2%82%AC%20%28it%27s%29.PNG; filename="5 _ (it's).PNG"`,
    ],
  );
  assert.equal((await read("GET files/raw?path=empty.bin")).body, "");
});

test("a save needs the version that was loaded, unless it is forced", async (t) => {
  const { read, write, site, textOf, left } = await runFileServer(t, { "a.md": "one" });
  // One second after the epoch is a version of 1000 ms, which can't be equal to the time of the
  // save that follows.
  await utimes(join(site, "a.md"), 1, 1);
  await chmod(join(site, "a.md"), 0o600);
  const baseUpdatedAt = (await read("GET files/content?path=a.md")).body["updatedAt"];
  const save = (content: string, more = {}) =>
    write("POST files/content", { path: "a.md", content, baseUpdatedAt, ...more });

  const { updatedAt, revision } = (await save("two")).body;
  // A revision is the time in whole milliseconds and the size in bytes, which is 3 for "two".
  assert.equal(revision, `${Math.floor(Number(updatedAt))}:3`);
  assert.deepEqual(await left(), ["Wrote a.md"]);
  const { status, body } = await save("stale");
  assert.deepEqual(
    [status, body["details"]],
    [409, { baseUpdatedAt, currentUpdatedAt: updatedAt }],
  );
  await save("forced", { force: true });
  // The base version belongs to a.md. For a path that doesn't exist yet it causes no conflict, and
  // the folders on the way are made.
  await save("new", { path: "x/y/z.md" });
  assert.deepEqual([await textOf("a.md"), await textOf("x/y/z.md")], ["forced", "new"]);
  // The saves must keep the file's mode. Windows has no such permission bits to compare.
  if (process.platform !== "win32")
    assert.equal((await stat(join(site, "a.md"))).mode & 0o777, 0o600);
});

test("what changes while the approval waits is not written over or through", async (t) => {
  const server = await runFileServer(t, { "a.md": "one", "docs/b.md": "" }, MANUAL);
  await utimes(join(server.site, "a.md"), 1, 1);
  // The base version of 1000 fits a.md as the request arrives, so the conflict can only come from
  // the write made during the wait. In the last case docs becomes a link to the outside folder
  // before docs/new has been made.
  for (const [path, reply, meanwhile, code] of [
    ["a.md", "deny", undefined, "write_denied"],
    ["a.md", "allow", () => server.put("a.md", "the agent's"), "conflict"],
    ["docs/new/c.md", "allow", () => server.linkOut("docs"), "invalid_path"],
  ] as const) {
    // Not awaited yet, because the answer comes only after the decision below.
    const saving = server.write("POST files/content", { path, content: "x", baseUpdatedAt: 1000 });
    assert.equal((await server.decide(reply, meanwhile))["summary"], `Write ${path}`);
    assert.equal((await saving).body["code"], code);
  }
  assert.equal(await server.textOf("a.md"), "the agent's");
  // Not even the folder "new" may have been made behind the link.
  assert.deepEqual(await readdir(server.outside), ["secret.md"]);
});

test("a write whose audit entry fails is reported as done, and the failure is logged", async (t) => {
  const { write, id } = await runFileServer(t);
  const logged = t.mock.method(console, "error", () => {});
  // A folder in the place of the log file makes the audit entry fail, while the save itself still
  // works.
  await mkdir(auditLogPath(id), { recursive: true });
  assert.equal((await write("POST files/content", { path: "a.md", content: "x" })).status, 200);
  assert.match(String(logged.mock.calls[0]?.arguments[0]), /could not audit "Wrote a\.md"/);
});
