/*
 * Checks file sessions from opening to expiry: catalog, batch reads, batch writes, operations and
 * the events they leave. Most tests start a server with a folder of their own and talk to it
 * through one open session; the test of the store works on it directly with a held clock. The
 * batches report one item for each entry, so many checks compare short texts of path and code.
 * Links that lead out of the project are used to show that nothing beyond it is read or changed.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { chmod, mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import { createFileSessionStore } from "../features/files/session-store.ts";
import { type Items, MANUAL, runFileServer } from "./testing/file-server.ts";

/**
 * The part of the server's answer that these tests read. Times are in milliseconds.
 */
type Session = {
  id: string;
  ttlMs: number;
  canWrite: boolean;
  createdAt: number;
  expiresAt: number;
};

/**
 * Starts the server with the given files and opens a first session. The returned call uses that
 * session and the client token unless told otherwise, while open makes further sessions, also for
 * other tokens.
 */
async function runWithSession(t: TestContext, files = {}, settings = {}) {
  const server = await runFileServer(t, files, settings);
  const open = async (body = {}, as = "client") =>
    (await server.ask(`POST /workspace/${server.id}/files/sessions`, { as, body })).body[
      "session"
    ] as Session;
  const first = await open();
  async function call(route: string, body?: object, { id = first.id, as = "client" } = {}) {
    // "POST ops" splits into the method and the rest of the path. A bare "DELETE" has no rest and
    // so addresses the session itself.
    const [method, rest] = route.split(" ");
    const path = `/files/sessions/${id}${rest ? `/${rest}` : ""}`;
    const answered = await server.ask(`${method} ${path}`, { as, body });
    return answered.body as Record<string, unknown> & { items: Items };
  }
  return { ...server, open, call };
}

const base64 = (text: string) => Buffer.from(text).toString("base64");
/**
 * Shortens each item to its path and code. An item without a code counts as "ok", and one without
 * a path, such as a rename, gives the code alone.
 */
const codes = (items: Items) =>
  items.map(({ path, code = "ok" }) => `${path ?? ""} ${code}`.trim());

test("a session belongs to its token, lasts as long as asked, and writes only when it may", async (t) => {
  const { open, call, ask } = await runWithSession(t);
  // One second is raised to 30, and a billion is cut to a day. The text "600" isn't read as a
  // number: it gives 900 seconds instead of 600.
  for (const [ttlSeconds, ms] of [
    [1, 30_000],
    [1e9, 86_400_000],
    ["600", 900_000],
  ]) {
    const { createdAt, expiresAt } = await open({ ttlSeconds });
    assert.equal(expiresAt - createdAt, ms);
  }
  const issued = await ask("POST /tokens", { as: "host", body: { scope: "viewer" } });
  const viewer = String(issued.body["token"]);
  assert.equal((await open({}, viewer)).canWrite, false);
  // The session exists, but the client's token opened it, so knowing its id isn't enough.
  const foreign = await call("GET catalog/events", undefined, { as: viewer });
  assert.equal(foreign["message"], "File session does not belong to this token");
  const readOnly = await open({ write: false });
  // The client's token may write, yet the session was opened without that right, and the session's
  // own setting counts.
  assert.equal((await call("POST ops", {}, readOnly))["message"], "File session is read-only");

  // Renewing sets the time anew instead of adding to what is left, so it can also shorten a
  // session.
  assert.ok(((await call("POST renew", { ttlSeconds: 40 }))["session"] as Session).ttlMs <= 40_000);
  await call("DELETE");
  assert.equal((await call("GET catalog/events"))["code"], "file_session_not_found");
});

test("the store drops expired sessions, the soonest to expire when full, and the oldest events", (t) => {
  const moveClock = holdSteadyClock(t);
  const store = createFileSessionStore({ maxSessions: 2, maxEventsPerWorkspace: 2 });
  const grant = { workspaceId: "w", workspaceRoot: "", actorTokenHash: "h", canWrite: true };
  // With room for two, the third session pushes out the one with 100 ms, which would end first,
  // though the one with 200 ms is older.
  const ids = [200, 100, 300].map(
    (ttlMs) => store.create({ ...grant, actorScope: "owner", ttlMs }).id,
  );
  const living = () => ids.map((id) => store.get(id) !== undefined);
  assert.deepEqual(living(), [true, false, true]);
  // The session of 200 ms is now at its end and counts as gone, while the one of 300 ms lives on.
  moveClock(200);
  assert.deepEqual(living(), [false, false, true]);

  for (const path of "abc") store.recordWorkspaceEvent({ workspaceId: "w", type: "mkdir", path });
  const { items, cursor } = store.listWorkspaceEvents("w");
  // Three events were recorded and two are kept. The numbers go on counting, so the kept ones are
  // 2 and 3 and the cursor is 3.
  assert.deepEqual([items.map(({ seq }) => seq), cursor], [[2, 3], 3]);
  assert.deepEqual(store.listWorkspaceEvents("other"), { items: [], cursor: 0 });
});

test("the catalog pages in the locale's order, without links, .git and node_modules", async (t) => {
  // Windows drops a blank at a name's end.
  const blanks = process.platform === "win32" ? [" 1"] : [" ", " 1", "1 "];
  // Listed in the expected order: "B.txt" stands between "a.txt" and "c.txt", where plain
  // character codes would put it first. A file named .git is listed; the folder of that name below
  // isn't.
  const names = [...blanks, "a.txt", "B.txt", "c.txt", "src/.git", "src/deep/x", "src2/x"];
  // The name of a temporary file from an unfinished write, which the catalog has to leave out.
  const halfWritten = `a.txt.tmp-${randomUUID()}`;
  const unlisted = [".git/HEAD", "src/node_modules/x", halfWritten];
  const files = Object.fromEntries([...names, ...unlisted].map((name) => [name, "12"]));
  const { call, linkOut } = await runWithSession(t, files);
  await linkOut("out");
  const page = (query: string) => call(`GET catalog/snapshot?${query}`);

  const paged: unknown[] = [];
  for (let after: unknown = ""; after !== undefined; ) {
    const query = `includeDirs=false&limit=1&after=${encodeURIComponent(String(after))}`;
    const { items, total, nextAfter } = await page(query);
    // The total counts what is left after the cursor, so it falls by one with each page of one
    // item.
    assert.equal(total, names.length - paged.length);
    paged.push(...items.map(({ path }) => path));
    after = nextAfter;
  }
  assert.deepEqual(paged, names);
  // A limit of 0 doesn't give an empty page: the folder and its file both come back.
  const { items, truncated } = await page("prefix=src/deep&limit=0");
  const shown = items.map(({ path, kind, size }) => `${path} ${kind} ${size}`);
  assert.deepEqual([shown, truncated], [["src/deep dir 0", "src/deep/x file 2"], false]);
  // The four are src itself, src/.git, src/deep and src/deep/x. The prefix ends at a whole name,
  // so src2 isn't among them.
  assert.equal((await page("prefix=src"))["total"], 4);
  assert.equal((await page("prefix=.."))["code"], "invalid_path");
});

test("a read batch has an item for each path, also for those that fail", async (t) => {
  const files = { "a.txt": "a", "dir/x": "", big: Buffer.alloc(5_000_001) };
  const { call, linkOut } = await runWithSession(t, files);
  await linkOut("out");
  const { items } = await call("POST read-batch", {
    paths: ["dir", "big", "out/secret.md", "a.txt"],
  });
  const expected = [
    "dir file_not_found",
    "big file_too_large",
    "out/secret.md invalid_path",
    "a.txt ok",
  ];
  assert.deepEqual(codes(items), expected);
  // The refused file still tells its size, so a client can see why. "YQ==" is "a" in base64.
  assert.deepEqual([items[1]?.["size"], items[3]?.["contentBase64"]], [5_000_001, "YQ=="]);
});

test("a batch of large files never becomes one text, which would hold up other requests", async (t) => {
  // A file of 1,000,000 bytes takes 1,333,336 characters in base64. One fits below the limit of
  // 2,000,000 tested at the end, but two in one text would not.
  const large = Buffer.alloc(1_000_000);
  const { call } = await runWithSession(t, { a: large, b: large, c: large });
  // Without a replacement given, the mock still calls the real function and only records its
  // results.
  const { mock } = t.mock.method(JSON, "stringify");
  const { items } = await call("POST read-batch", { paths: ["a", "b", "c"] });
  assert.deepEqual(codes(items), ["a ok", "b ok", "c ok"]);
  assert.ok(mock.calls.every(({ result = "" }) => result.length < 2_000_000));
});

test("a malformed batch is refused whole", async (t) => {
  const { call, site } = await runWithSession(t);
  // Valid entries, placed before a faulty one in several cases, so that a batch applied step by
  // step would leave a file or folder behind.
  const good = { path: "a", contentBase64: "YQ==" };
  const mkdir = { type: "mkdir", path: "a" };
  for (const [route, body, message] of [
    ["read-batch", {}, "paths must be an array"],
    ["read-batch", { paths: Array(65).fill("a") }, "paths must include <= 64 items"],
    ["write-batch", { writes: [] }, "writes must not be empty"],
    ["write-batch", { writes: [good, 1] }, "write entries must be objects"],
    ["write-batch", { writes: [good, { path: "b" }] }, "contentBase64 is required"],
    ["ops", { operations: [] }, "operations must be a non-empty array"],
    ["ops", { operations: [mkdir, { to: 1 }] }, "to must be a string"],
    ["ops", { operations: [mkdir, { path: "../x" }] }, "Path traversal is not allowed"],
  ] as const) {
    assert.equal((await call(`POST ${route}`, body))["message"], message);
  }
  // Still empty, so the valid first entries weren't carried out either.
  assert.deepEqual(await readdir(site), []);
});

test("a write batch tests revisions before and after its one approval", async (t) => {
  const server = await runWithSession(t, { kept: "1", raced: "1", "swapped/x": "" }, MANUAL);
  const { items: read } = await server.call("POST read-batch", { paths: ["kept", "raced"] });
  const [kept, raced] = read.map(({ revision }) => revision);
  // One write for each outcome: a matching revision, a wrong one, one that goes out of date during
  // the approval, a folder that becomes a link, and a wrong revision overridden by force.
  const writes = [
    { path: "kept", ifMatchRevision: kept },
    { path: "stale", ifMatchRevision: "1:1" },
    { path: "raced", ifMatchRevision: raced },
    { path: "swapped/new/x" },
    { path: "new/forced", ifMatchRevision: "1:1", force: true },
  ].map((write) => ({ ...write, contentBase64: base64("mine") }));
  // Not awaited yet, because it can't finish before the decision below.
  const writing = server.call("POST write-batch", { writes });
  // The files change while the question is open, after the first test of the revisions, so only a
  // second test can notice it.
  const asked = await server.decide("allow", async () => {
    await server.put("raced", "the agent's");
    await server.linkOut("swapped");
  });
  const { items, cursor } = await writing;

  // "stale" is missing, as its conflict was found before anybody was asked.
  const named = "kept, raced, swapped/new/x, new/forced";
  assert.equal(asked["summary"], `Write 4 file(s) via file session: ${named}`);
  // Conflicts found before the approval come first, then the approved writes in their order, so
  // the items don't follow the order of the request.
  assert.deepEqual(codes(items), [
    "stale conflict",
    "kept ok",
    "raced conflict",
    "swapped/new/x invalid_path",
    "new/forced ok",
  ]);
  // The stale path has no file, hence null. The cursor is 2 because only the two successful writes
  // left an event.
  assert.deepEqual(
    [items[0]?.["currentRevision"], items[1]?.["previousRevision"], items[2]?.["message"], cursor],
    [null, kept, "File changed before write could be applied", 2],
  );
  assert.deepEqual(
    [await server.textOf("kept"), await server.textOf("raced")],
    ["mine", "the agent's"],
  );
  // The folder that the link leads to has gained no file.
  assert.deepEqual(await readdir(server.outside), ["secret.md"]);
  // Nothing is planned, so no approval is waited for.
  assert.equal((await server.call("POST write-batch", { writes: [writes[1]] })).items.length, 1);
});

test("the question about operations says what each does, and to what", async (t) => {
  const server = await runWithSession(t, { a: "a", "full/x": "" }, MANUAL);
  // The new name holds U+202E, which makes what follows it display backwards, so "fdp.exe" would
  // look like "exe.pdf". The question has to show the character escaped.
  const operations = [
    { type: "delete", path: "full", recursive: true },
    { type: "rename", from: "a", to: "b\u202Efdp.exe" },
  ];
  // The catch is attached at once, so that a rejection during the wait for the decision isn't left
  // unhandled.
  const asking = server.call("POST ops", { operations }).catch(() => "refused");
  assert.equal(
    (await server.decide("deny"))["summary"],
    "Apply 2 file operation(s) via file session: delete full, rename a to b\\u{202e}fdp.exe",
  );
  await asking;
  assert.deepEqual(await readdir(server.site), ["a", "full"]);
});

test("a rename replaces another file only when it may", async (t) => {
  const { call, site, textOf } = await runWithSession(t, { a: "a", b: "b", "full/x": "" });
  // Made by hand, since the list of files can only create folders that hold something.
  await mkdir(join(site, "empty"));
  const rename = async (from: string, to: string, more = {}) =>
    codes(
      (await call("POST ops", { operations: [{ type: "rename", from, to, ...more }] })).items,
    )[0];
  // A taken name is refused for a file onto a file, a file onto a folder, and even a folder onto
  // an empty one.
  for (const [from, to] of [
    ["a", "b"],
    ["a", "full"],
    ["full", "empty"],
  ] as const) {
    assert.equal(await rename(from, to), "destination_taken", `${from} to ${to}`);
  }
  assert.deepEqual([await textOf("a"), await textOf("b")], ["a", "b"]);
  // Renaming a file to its own name isn't a collision with itself.
  assert.equal(await rename("a", "a"), "ok");
  assert.equal(await rename("a", "b", { overwrite: true }), "ok");
  assert.deepEqual([await readdir(site), await textOf("b")], [["b", "empty", "full"], "a"]);
});

/**
 * Root may open files whatever their permission bits say. Where getuid doesn't exist, the
 * comparison is false and the test runs.
 */
const skip = process.getuid?.() === 0 && "to root no file is closed";

test("an item that the system refuses says what opens it", { skip }, async (t) => {
  const { call, site } = await runWithSession(t, { "closed.md": "", "full/x": "" });
  await chmod(join(site, "closed.md"), 0);
  // The folder can be listed and entered, but nothing in it can be created or deleted.
  await chmod(join(site, "full"), 0o500);
  const write = { contentBase64: base64("x") };
  const writes = ["closed.md", "full/x/y", "full/new"].map((path) => ({ path, ...write }));
  const items = [
    ...(await call("POST read-batch", { paths: ["closed.md"] })).items,
    ...(await call("POST write-batch", { writes })).items,
    ...(await call("POST ops", { operations: [{ type: "delete", path: "full/x" }] })).items,
  ];
  // Opened again before the assertion, so that the folder can be cleared away even if the test
  // fails.
  await chmod(join(site, "full"), 0o700);
  // Takes the path out of the suggested chmod command, or else keeps the whole message. For a new
  // file and for a deletion the path is the folder, because that is what has to be opened.
  assert.deepEqual(
    items.map(({ message }) => /chmod u\+rwX '(.+)'/.exec(String(message))?.[1] ?? message),
    [
      ...[join(site, "closed.md"), join(site, "closed.md")],
      "Path goes through a file, which can't hold other files",
      ...[join(site, "full"), join(site, "full")],
    ],
  );
});

test("operations go on after a failure, and every session follows the changes", async (t) => {
  const server = await runWithSession(t, { "full/x": "", "a.txt": "a" });
  await server.linkOut("link");
  const { items } = await server.call("POST ops", {
    operations: [
      { type: "mkdir", path: "m/n" },
      { type: "delete", path: "full" },
      { type: "delete", path: "full", recursive: true },
      { type: "delete", path: "link", recursive: true },
      { type: "delete", path: "none" },
      { type: "rename", from: "a.txt", to: "p/b.txt" },
      { type: "rename", from: "a.txt", to: "c.txt" },
      { type: "mkdir" },
      { type: "copy" },
    ],
  });
  // Each operation acts on what the earlier ones left: the second rename finds "a.txt" already
  // moved. The folder "full" goes only once recursive is set.
  assert.deepEqual(codes(items), [
    ...["m/n ok", "operation_failed", "full ok", "link ok", "none file_not_found"],
    ...["ok", "file_not_found", "operation_failed", "invalid_operation"],
  ]);
  assert.deepEqual([await readdir(server.site), await server.textOf("p/b.txt")], [["m", "p"], "a"]);
  // Deleting the link with recursive removed the link and not what it leads to.
  assert.deepEqual(await readdir(server.outside), ["secret.md"]);

  await server.write("POST files/content", { path: "w.md", content: "" });
  // The four successful operations took the numbers 1 to 4 and the failed ones none, so since=3
  // leaves the rename and the later write. A newly opened session sees both, as events belong to
  // the workspace and not to a session.
  const events = await server.call("GET catalog/events?since=3", undefined, await server.open());
  const told = events.items.map(({ seq, type, path, toPath }) => [seq, type, path, toPath]);
  assert.deepEqual(told, [
    [4, "rename", "a.txt", "p/b.txt"],
    [5, "write", "w.md", undefined],
  ]);
});
