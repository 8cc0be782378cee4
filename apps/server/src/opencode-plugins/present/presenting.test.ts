/*
 * Drives the plugin's present tool and its read, write and clean-up hooks on real files, with a
 * stub for the engine's client and a fake local server that records what is posted. One disk and
 * one set of hooks serve all the tests, so files and read records outlast the test that made them,
 * and names and session ids must be picked with that in mind. Hooks are called as the engine
 * would: one before a tool call, which may rewrite its arguments in place, and one on its answer,
 * which may add to the text.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readFile, symlink, utimes, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { after, type TestContext, test } from "node:test";
import { fixture } from "../../agent/attachment-extractors/testing/documents.ts";
import { inboxDirFor, scratchDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { ombrelayPresent } from "../ombrelay-present.ts";
import { fakeLocalServer } from "../testing/fake-server.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { toolContext } from "../testing/tool-context.ts";

const disk = await createMemberDisk();
after(() => disk.remove());
// The plugin is handed no environment below, so the disk's settings must be in process.env before
// it is created.
Object.assign(process.env, disk.env);

/**
 * Whatever is asked, the answer names "turn" as the parent message, which turnOf then reports as
 * the turn's id.
 */
const client = { call: async () => ({ data: { info: { parentID: "turn" } } }) };
const hooks = await ombrelayPresent({ directory: disk.a, client });
const present = (path: string) => hooks.tools["present"]!.execute({ path }, toolContext(disk.a));
/**
 * disk.put takes a path from the home folder, so the absolute folder is made relative first.
 */
const putIn = (folder: string, name: string, text: string) =>
  disk.put(relative(disk.home, join(folder, name)), text);

/**
 * The returned array fills up as requests come in, so look at it only after the calls are awaited.
 * The message in the answer matters only with a failing status.
 */
async function recordPosts(t: TestContext, status = 200) {
  const posted: unknown[] = [];
  await fakeLocalServer(t, (body) => {
    posted.push(body);
    return Response.json({ message: "Server is read-only" }, { status });
  });
  return posted;
}

test("a file is presented in place, moved from scratch or copied from the inbox", async (t) => {
  const posted = await recordPosts(t);
  const own = await disk.put("A/sub/own.md", "own");
  const draft = await putIn(scratchDirFor(disk.a), "deep/draft.md", "draft");
  const attached = await putIn(inboxDirFor(disk.a), "attached.md", "attached");
  // The inbox file goes twice: the second time its copy is already there with the same content,
  // which must pass as success. Awaiting one call at a time keeps the posts in order.
  for (const path of ["sub/own.md", draft, attached, attached]) await present(path);

  const chat = { directory: disk.a, sessionId: "one", turnId: "turn" };
  // Only a workspace file keeps its subfolder; "deep/draft.md" arrives as "draft.md". No title was
  // given, and JSON drops an undefined one, so the expected bodies have none.
  const paths = ["sub/own.md", "draft.md", "attached.md", "attached.md"];
  assert.deepEqual(
    posted,
    paths.map((path) => ({ ...chat, path })),
  );
  // Moving removes the scratch original, while copying leaves the one in the inbox.
  assert.deepEqual([own, draft, attached].map(existsSync), [true, false, true]);
  assert.equal(await readFile(join(disk.a, "draft.md"), "utf8"), "draft");
});

test("nothing is presented over a different file, or from outside the chat's folder", async (t) => {
  const posted = await recordPosts(t);
  const clash = await putIn(scratchDirFor(disk.a), "notes.md", "other");
  await symlink(disk.b, join(scratchDirFor(disk.a), "link"), "junction");
  // Makes Extra a folder that the chat may read but that is none of its own areas, so that case
  // passes the path guard and fails only when the file is to be placed.
  await disk.setProjects({ [disk.a]: [join(disk.home, "Extra")], [disk.b]: [] });
  // Each path fails at its own step: a different file at the target, a link out of scratch, an
  // added folder, a place outside the chat, a missing file, and a folder.
  for (const [path, refusal] of [
    [clash, /is not the same file/],
    [join(scratchDirFor(disk.a), "link/notes.md"), /^Error: \[/],
    [await disk.put("Extra/x.md"), /is not in this chat's own folder/],
    [await disk.put("Desktop/x.md"), /tell them its path\. Otherwise copy it into/],
    ["none.md", /doesn't exist/],
    [".", /is not a file/],
  ] as const) {
    await assert.rejects(present(path), refusal, path);
  }
  const notes = await readFile(join(disk.a, "notes.md"), "utf8");
  // The scratch file survives too, since it is removed only once the workspace holds its content.
  assert.deepEqual([posted, notes, existsSync(clash)], [[], "text", true]);
});

test("a hand-over that the server refuses is not reported as done", async (t) => {
  await recordPosts(t, 403);
  await assert.rejects(present("notes.md"), /presenting it failed: Server is read-only/);
});

test("what the engine can't read is read from a text copy, or refused with the reason, and not edited", async () => {
  // The hook swaps filePath inside the args object, so the returned path is the one the engine
  // would open.
  async function read(filePath: string) {
    const args = { filePath };
    await hooks["tool.execute.before"]({ tool: "read", sessionID: "one" }, { args });
    return args.filePath;
  }
  await writeFile(join(disk.a, "lease.docx"), fixture("lease.docx"));
  assert.match(await readFile(await read("lease.docx"), "utf8"), /\[page 1\]/);
  // UTF-8 text needs no copy, and a missing file is left for the engine to report.
  assert.deepEqual([await read("notes.md"), await read("none.pdf")], ["notes.md", "none.pdf"]);
  await disk.put("A/Pose.msg", "float64 x");
  assert.equal(await read("Pose.msg"), "Pose.msg");
  const copies = new Set<string>();
  // The second reading must give the same path with the new text: a second path in the set would
  // make the list two entries long and fail the comparison.
  for (const text of ["Müller;Köln", "Müller;Düren"]) {
    await writeFile(join(disk.a, "export.csv"), Buffer.from(text, "latin1"));
    copies.add(await read("export.csv"));
    assert.deepEqual(await Promise.all([...copies].map((copy) => readFile(copy, "utf8"))), [text]);
  }
  // A year's ledger is larger than what the window opens.
  await writeFile(join(disk.a, "export.csv"), Buffer.alloc(6_000_000, "Müller;Köln\n", "latin1"));
  for (const args of [
    { filePath: "export.csv", oldString: "K", newString: "C" },
    { patchText: "*** Begin Patch\n*** Update File: export.csv\n@@\n-a\n+b\n*** End Patch" },
  ]) {
    // An edit names its file in an argument, a patch only inside its text; the guard has to find
    // both.
    const tool = "filePath" in args ? "edit" : "apply_patch";
    const change = hooks["tool.execute.before"]({ tool, sessionID: "one" }, { args });
    await assert.rejects(change, /export\.csv was not changed: it is saved in windows-1252/);
  }
  // Written back as the text that it was read as, a document would be lost.
  await disk.put("A/photo.png", "\0\0\0");
  // The docx and pdf names are refused by their kind, even for a file yet to be made, and the png
  // for its bytes. The csv passes despite its encoding, because a write replaces all of it.
  for (const [filePath, isWritten] of [
    ["lease.docx", false],
    ["new.pdf", false],
    ["photo.png", false],
    ["export.csv", true],
    ["Pose.msg", true],
  ] as const) {
    // In a chat that has read none of them: they have changed since the other one did.
    const call = { tool: "write", sessionID: "two" };
    const written = hooks["tool.execute.before"](call, { args: { filePath, content: "text" } });
    await (isWritten ? written : assert.rejects(written, /writes only plain text/));
  }
  await disk.put("A/noise.xlsx", "noise");
  await assert.rejects(read("noise.xlsx"), /can't be read: damaged, or not an Excel file\.$/);
  await writeFile(join(disk.a, "year.xlsx"), Buffer.alloc(13_000_000));
  await assert.rejects(read("year.xlsx"), /too large to convert\. Read what you need .* script/);
  // The engine would ask the member, and then find that it isn't text.
  await assert.rejects(
    read(join(disk.home, "Downloads", "offer.docx")),
    /Copy it into the scratch/,
  );
});

test("a text copy names the file whose newest text the agent gets only there", async () => {
  async function answerOf(filePath: string, text = "") {
    // One object serves as both arguments of the first hook, so the second hook sees the path that
    // the first one put in.
    const [call, output] = [{ tool: "read", sessionID: "one", args: { filePath } }, { text }];
    await hooks["tool.execute.before"](call, call);
    await hooks["tool.execute.answer"](call, output);
    return { read: call.args.filePath, said: output.text };
  }
  for (const name of ["lease.docx", "harvest.xlsx"] as const) {
    await writeFile(join(disk.a, name), fixture(name));
    const first = await answerOf(name);
    assert.ok(first.said.includes(`copied from ${join(disk.a, name)} `), first.said);
    // The chat shows the copy's path as what was read, and a workbook's sheets lie beside it.
    const sheet = /CSV: (.+)/.exec(await readFile(first.read, "utf8"))?.[1];
    // A workbook's copy names its sheets' CSV files, and the first of them is taken; a document's
    // copy names none and stands for itself.
    const copy = sheet ?? first.read;
    assert.equal((await answerOf(copy)).said, first.said);
    // The copy stays as it was while its source moves on, so the note must now warn of that.
    await writeFile(join(disk.a, name), "saved anew");
    assert.match((await answerOf(copy)).said, /which has changed since/);
  }
  assert.equal((await answerOf("notes.md")).said, "");

  // The engine reads a file outside the chat's folders itself, after the member's yes.
  const outside = await answerOf(join(disk.home, "Downloads", "class.csv"), "M\ufffdller");
  // U+FFFD is what a UTF-8 decoder leaves for bytes it can't read, here the "ü" of another
  // encoding.
  assert.match(outside.said, /another encoding than UTF-8/);
});

test("the agent learns where to get the rest of a paragraph that the engine cut", async () => {
  // The two lengths lie on either side of the cut: a line of 1900 characters gets no hint, one of
  // 2000 does.
  for (const [length, isCut] of [
    [1900, false],
    [2000, true],
  ] as const) {
    const output = { text: `1\tTerms\n2\t${"x".repeat(length)}` };
    const args = { filePath: "terms.txt" };
    await hooks["tool.execute.answer"]({ tool: "read", sessionID: "one", args }, output);
    assert.equal(output.text.includes("Get the rest from terms.txt with a command"), isCut);
  }
});

test("of the copies of a document that is saved all day, those older than a week go", async () => {
  async function readAnew(text: string, madeAt = new Date()) {
    await disk.put("A/offer.eml", `Subject: ${text}\nFrom: a@b.example\n\n${text}`);
    const args = { filePath: "offer.eml" };
    await hooks["tool.execute.before"]({ tool: "read", sessionID: "one" }, { args });
    // Sets the copy's own time, not the source's, so a copy can be old without waiting.
    await utimes(args.filePath, madeAt, madeAt);
    return args.filePath;
  }
  const old = await readAnew("one", new Date("2026-01-01"));
  const copies = [old, await readAnew("two"), await readAnew("three")];
  assert.deepEqual(copies.map(existsSync), [true, true, true]); // the agent may be about to read them
  // Reading anew left the old copy alone; it goes when the session falls idle, and the younger two
  // stay.
  await hooks.event({ event: { type: "session.idle", properties: { sessionID: "one" } } });
  assert.deepEqual(copies.map(existsSync), [false, true, true]);
});
