// The plugin's features, through its hooks and on a real disk.
import assert from "node:assert/strict";
import { execSync } from "node:child_process";
import { existsSync } from "node:fs";
import { appendFile, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { after, test } from "node:test";
import { silenceDrive } from "@ombrelay/foundation/testing/silent-drive";
import {
  attachmentsDirFor,
  inboxDirFor,
  scratchDirFor,
} from "../../agent/environment/scratch-and-inbox.ts";
import { AGENT_PROMPT_START } from "../../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import { chatCopiesDir } from "../../core/added-folders/read-record.ts";
import type { EngineClient } from "../engine-hooks.ts";
import { readChatReach } from "../folder-guards/chat-reach.ts";
import { readToolCall } from "../folder-guards/tool-calls.ts";
import { ombrelayPresent } from "../ombrelay-present.ts";
import { fakeLocalServer } from "../testing/fake-server.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { createKeptCopies, keptCopyPath } from "./copies-before-changes.ts";

/**
 * One disk serves the whole file, so files, copies and inboxes left by one test are still there
 * for the next, and the tests run in the order in which they stand. Names are therefore chosen not
 * to clash where an earlier copy would matter.
 */
const disk = await createMemberDisk();
after(() => disk.remove());
// `load` hands over no environment, and `readChatReach` and its like fall back to `process.env`.
// So the disk's folders have to be in there before the first hooks are loaded.
Object.assign(process.env, disk.env);

/** Knows one sub-agent's chat, "sub", which works for the chat "one". */
const chats: EngineClient = {
  // The empty object matters: `find` takes a record without a `parentID` for a topmost chat, but
  // throws when `data` is no record at all.
  call: async (_, path) => ({ data: path === "/session/sub" ? { parentID: "one" } : {} }),
};
const load = (directory: string, client = chats) => ombrelayPresent({ directory, client });

/** Runs a command as the engine does, and returns what the model reads. */
async function run(directory: string, command: string, meanwhile?: () => Promise<void>) {
  // The plugin is loaded anew for each command, so whatever one run has to know of an earlier one
  // must be read from the disk, such as the time that a copy bears.
  const hooks = await load(directory);
  // One object serves as both arguments of the hook: the first is read for `tool` and `sessionID`,
  // the second for `args`.
  const call = { tool: "bash", sessionID: "one", args: { command } };
  await hooks["tool.execute.before"](call, call);
  const output = { text: execSync(command, { cwd: directory, encoding: "utf8" }) };
  // What happens here falls between the command's end and its answer, while the call still counts
  // as running. A command that exits with an error makes `execSync` throw, and then neither this
  // nor the answer hook is reached.
  await meanwhile?.();
  await hooks["tool.execute.answer"](call, output);
  return output.text;
}

/** Begins a step of the agent, and returns the sections of its prompt. */
async function beginStep(
  hooks: Awaited<ReturnType<typeof load>>,
  sessionID: string,
  first = AGENT_PROMPT_START,
) {
  // The hook adds its sections to this array in place, behind the text that was there. Slicing off
  // that first text leaves only what the plugin added, which is nothing when `first` is not the
  // start of the agent's prompt.
  const output = { system: [first] };
  const call = { sessionID, agent: "ombrelay", providerID: "brivane", modelID: "zur" };
  await hooks["system.texts"](call, output);
  return output.system.slice(1);
}

/**
 * The brackets are part of the folder's real name, but read as a wildcard "[old]" stands for a
 * single "o", "l" or "d". Every test that writes here thus also checks that the name is taken
 * literally.
 */
const added = join(disk.home, "Reports [old]");
const copyOf = (file: string, chat = "one") =>
  keptCopyPath(chatCopiesDir(disk.roots.agent.copies, chat), file);
/**
 * The same name in two spellings: on the disk "ü" is a "u" followed by a combining mark, while the
 * chat's record holds it as one character. Compared without normalizing, the two would be
 * different folders.
 */
const fromMac = join(disk.home, "Bücher").normalize("NFD");
// "full" has a chat of its own because a later test blocks its copies folder, which would break
// the tests that use "one". Chat "two" is left out on purpose and so has no added folder.
await disk.setChats({
  one: { folders: [added] },
  full: { folders: [added] },
  mac: { folders: [fromMac.normalize()] },
});

// Each row is a file and a call that would write it, and the rows differ in how the command gives
// the file away: a redirect, an option, a converter's target format, a loop variable, a numbered
// pattern or a script's text. "n.PNG" needs the match to ignore case, since its loop writes
// ".png". For "m.mp4" there is no ".mov" to take stems from, so `writtenFiles` doesn't narrow the
// ".mp4" files down. None of the commands is run.
for (const [name, tool, args] of [
  ["a.txt", "edit", { filePath: join(added, "a.txt") }],
  ["b.txt", "bash", { command: "echo new >> b.txt", workdir: added }],
  ["sub/c.md", "bash", { command: "sed -i s/a/b/ s*/*.md", workdir: added }],
  ["r.txt", "bash", { command: "sed -i '' s/a/b/ r.txt", workdir: added }],
  ["e.txt", "bash", { command: "curl -oe.txt https://example.com", workdir: added }],
  ["f.txt", "bash", { command: "wget --output-document=f.txt https://x", workdir: added }],
  ["g.docx", "bash", { command: "pandoc -o g.docx notes.md", workdir: added }],
  ["h.mp4", "bash", { command: "ffmpeg -i x.mp4 h.mp4 -loglevel error", workdir: added }],
  [
    "i.pdf",
    "bash",
    { command: "soffice --headless --convert-to pdf:writer_pdf_Export i.docx", workdir: added },
  ],
  ["j.pdf", "bash", { command: `soffice --convert-to pdf --outdir '${added}' x/*.docx` }],
  ["k.docx", "bash", { command: "textutil -convert docx ./k.rtf", workdir: added }],
  ["l.jpg", "bash", { command: "convert x.tif -resize 50% l.jpg", workdir: added }],
  [
    "m.mp4",
    "bash",
    { command: `for f in *.mov; do ffmpeg -i "$f" "\${f%.*}.mp4"; done`, workdir: added },
  ],
  [
    "n.PNG",
    "bash",
    { command: 'for f in *.x; do magick "$f" "$(basename "$f" .x).png"; done', workdir: added },
  ],
  ["logo.png", "bash", { command: "magick -size 9x9 xc:white logo.png", workdir: added }],
  [
    "q.webp",
    "bash",
    { command: "magick *.webp -set filename:f %t '%[filename:f].webp'", workdir: added },
  ],
  ["007.HEIC", "bash", { command: "magick *.heic -resize 50% %03d.HEIC", workdir: added }],
  ["o.gif", "bash", { command: "magick mogrify -format gif *.bmp", workdir: added }],
  ["p.nef", "bash", { command: "exiftool '-gps*=' -overwrite_original p.nef", workdir: added }],
  ["d.xlsx", "bash", { command: "python3 - <<'EOF'\nbook.save('d.xlsx')\nEOF", workdir: added }],
] as const) {
  test(`${name} is copied before its first change, and not again`, async () => {
    const hooks = await load(disk.chat);
    const file = await disk.put(`Reports [old]/${name}`, "first");
    // The sub-agent's chat and its parent share one set of copies, so the call from "sub" leaves
    // its copy where `copyOf` looks for chat "one".
    await hooks["tool.execute.before"]({ tool, sessionID: "sub" }, { args });
    await writeFile(file, "second");
    // The first call had no answer and still counts as running, so its copy is in use. `keepCopy`
    // then puts any later state under a dated name, and the one with the file's own name still
    // reads "first".
    await hooks["tool.execute.before"]({ tool, sessionID: "one" }, { args });
    assert.equal(await readFile(copyOf(file), "utf8"), "first");
  });
}

test("no copy is made of photos that a command only reads, packs or shrinks into another folder", async () => {
  const hooks = await load(disk.chat);
  await disk.put("Reports [old]/scan.tif", "");
  const made = await disk.put("Reports [old]/scan.jpeg", "first");
  const file = await disk.put("Reports [old]/photo.jpeg", "first");
  for (const command of [
    "exiftool -json -DateTimeOriginal -WhiteBalance *.jpeg",
    "magick identify *.jpeg",
    "zip -qr photos.zip *.jpeg",
    "tar -czf photos.tgz *.jpeg",
    "mogrify -path web -resize 50% *.jpeg",
    'for f in *.jpeg; do magick "$f" -resize 50% "web/$f"; done',
    "magick montage *.jpeg -tile 5x sheet.pdf",
    "ffmpeg -i film.mp4 %d.jpeg",
    "magick book.pdf %d.jpeg",
    `for f in *.tif; do magick "$f" "\${f%.tif}.jpeg"; done`, // it only writes over scan.jpeg
  ]) {
    const args = { command, workdir: added };
    await hooks["tool.execute.before"]({ tool: "bash", sessionID: "one" }, { args });
    // Checked after each command, because a copy once made would stay and the message could no
    // longer tell which command caused it. "%d.jpeg" is harmless here since "photo" is no number,
    // whereas "%03d.HEIC" above does reach "007.HEIC".
    assert.ok(!existsSync(copyOf(file)), command);
  }
  // Guards against a hook that copies nothing at all. The last loop turns "*.tif" into ".jpeg"
  // files, and the only stem it finds is "scan", so "scan.jpeg" is copied and "photo.jpeg" is not.
  assert.ok(existsSync(copyOf(made)));
});

test("the copy of a file that the member changed meanwhile has that change, and the one before is kept", async () => {
  const file = await disk.put("Reports [old]/plan 20%.txt", "first");
  const change = (text: string) => run(disk.chat, `echo ${text} > '${file}'`);
  await change("agent");
  // The answer to the first change gave the copy the time of the file as the agent left it. The
  // times are equal now, so this change makes no copy and "first" survives.
  await change("agent again");
  assert.equal(await readFile(copyOf(file), "utf8"), "first");
  await writeFile(file, "member");
  await change("agent");
  // The member's save gave the file another time, so the copy with "first" moved to a dated name
  // and "member" took the file's own.
  assert.equal(await readFile(copyOf(file), "utf8"), "member");
  const names = (await readdir(dirname(copyOf(file)))).filter((name) => name.includes("plan"));
  const texts = names.map((name) => readFile(join(dirname(copyOf(file)), name), "utf8"));
  // Sorted because `readdir` promises no order, and the dated name can't be known beforehand.
  assert.deepEqual((await Promise.all(texts)).sort(), ["first", "member"]);

  // What is copied back is the copy as it was, whatever the member did since.
  await writeFile(file, "member again");
  // The command reads from the copies folder, so `readsCopies` is true and "member again" is saved
  // under a dated name. Had it taken the file's own name, `cp` would have copied "member again"
  // onto itself and the restore would have done nothing.
  await run(disk.chat, `cp '${copyOf(file)}' '${file}'`);
  assert.equal(await readFile(file, "utf8"), "member");
});

test("a call that was stopped counts as the agent's change, not the member's", async () => {
  const file = await disk.put("Reports [old]/stopped.txt", "first");
  const hooks = await load(disk.chat);
  const call = { tool: "bash", sessionID: "one", args: { command: `echo x > '${file}'` } };
  await hooks["tool.execute.before"](call, call);
  await writeFile(file, "half");
  // A stopped call gets no answer, so going idle has to stand in for it: the copy takes the time
  // of the half-written file. The next call finds equal times and doesn't take "half" for the
  // member's work.
  await hooks.event({ event: { type: "session.idle", properties: { sessionID: "one" } } });
  await hooks["tool.execute.before"](call, call);
  assert.equal(await readFile(copyOf(file), "utf8"), "first");
});

test("what the member saves after a failed call, while the agent goes on, is copied before its next change", async () => {
  const filePath = await disk.put("Reports [old]/missed.md", "a ‘dark’ night");
  const hooks = await load(disk.chat);
  const begin = (tool: string) =>
    hooks["tool.execute.before"]({ tool, sessionID: "one" }, { args: { filePath } });
  await begin("edit"); // fails, since the text has other quotes
  // The start of a step ends the failed call while the file is still as the agent left it. If the
  // call ran on until the idle event below, the copy would get the time of the member's new page,
  // and the "write" would then replace that page without a copy.
  await beginStep(hooks, "one");
  await writeFile(filePath, "and a new page");
  await hooks.event({ event: { type: "session.idle", properties: { sessionID: "one" } } });
  await begin("write");
  assert.equal(await readFile(copyOf(filePath), "utf8"), "and a new page");
});

test("the oldest copies go when all together are too large, but never one of the call's own", async () => {
  const reachOf = () => readChatReach("one", disk.env);
  // Each file has ten bytes, so a limit of 25 has room for two copies.
  const { beforeCall, whenIdle } = createKeptCopies({ reachOf }, 25);
  const files = await Promise.all(
    ["1", "2", "3", "4"].map((name) => disk.put(`Reports [old]/large/${name}`, "ten bytes.")),
  );
  const areKept = async (command: string) => {
    const call = { tool: "bash", sessionID: "one", args: { command } };
    await beforeCall?.(await readToolCall(call, disk.chat, disk));
    // Ends the call, so that its copies are no longer among those that `dropOldest` must spare.
    await whenIdle?.("one");
    return files.map((file) => existsSync(copyOf(file)));
  };
  assert.deepEqual(await areKept(`touch '${files[0]}'`), [true, false, false, false]);
  const rest = files.slice(1).map((file) => `'${file}'`);
  // Three copies make 30 bytes, over the limit, yet all three belong to the running call and stay.
  // The copy of the first file is older and needed by nobody, so it goes.
  assert.deepEqual(await areKept(`touch ${rest.join(" ")}`), [false, true, true, true]);

  // Such as one of thousands of photos, for which the disk has no room.
  const uncopied = await disk.put("Reports [old]/large/5", "ten bytes.");
  // A folder that isn't empty lies where the copy should go, so moving the finished copy into
  // place fails.
  await mkdir(join(copyOf(uncopied), "in the way"), { recursive: true });
  await writeFile(files[0] ?? "", "new bytes.");
  await assert.rejects(areKept(`touch '${files[0]}' '${uncopied}'`), /was not changed/);
  // The refused call was never entered in `running`, so none of its copies is spared. The first
  // file's new copy brings the total to 40 bytes, and the cleanup in `finally` cuts that to two
  // copies, or 20 bytes.
  assert.equal(files.filter((file) => existsSync(copyOf(file))).length, 2);
});

test("a file that is only read, or lies in the chat's own folder, is not copied", async () => {
  const file = await disk.put("Reports [old]/read.txt", "first");
  await run(disk.chat, `cat '${file}' > notes.md; sha1sum '${file}' && sed -n 1p '${file}'`);
  // These are judged but not run. The "-o" of `unzip` stands right before the file as the one of
  // `pandoc` does in the table above, but here it names no output.
  const command = `unzip -o '${file}' -d x; ffmpeg -i '${file}'; pdftotext -q '${file}' -`;
  const call = { tool: "bash", sessionID: "one", args: { command } };
  await (await load(disk.chat))["tool.execute.before"](call, call);
  assert.deepEqual(
    [file, join(disk.chat, "notes.md")].filter((path) => existsSync(copyOf(path))),
    [],
  );
});

test("a change is refused when its copy can't be kept", async () => {
  const filePath = await disk.put("Reports [old]/e.txt", "first");
  await mkdir(disk.roots.agent.copies, { recursive: true });
  // A plain file in place of the chat's copies folder makes it impossible to create anything below
  // it.
  await writeFile(chatCopiesDir(disk.roots.agent.copies, "full"), "no folder");
  const hooks = await load(disk.chat);
  const call = hooks["tool.execute.before"](
    { tool: "write", sessionID: "full" },
    { args: { filePath } },
  );
  await assert.rejects(call, /e\.txt was not changed, because a copy/);
});

test("on Windows a copy's path names the drive or the share", () => {
  // The colon has to go, since Windows allows none in a folder's name. A share needs no such step,
  // because joining folds its leading backslashes into one. The platform is passed in, so this
  // runs on any system.
  assert.equal(keptCopyPath("C:\\c", "D:\\a\\b.txt", "win32"), "C:\\c\\D\\a\\b.txt");
  assert.equal(keptCopyPath("C:\\c", "\\\\host\\a\\b.txt", "win32"), "C:\\c\\host\\a\\b.txt");
});

test("the agent's turns name its folders, and other requests are left alone", async () => {
  const sectionsFor = async (directory: string, sessionID: string, first?: string) =>
    beginStep(await load(directory), sessionID, first);
  // "$&" in a replacement string makes JavaScript's `replace` insert the matched text, so this
  // folder's name only comes out whole if it is filled in literally.
  await disk.setProjects({ [disk.a]: ["/srv/$&"], [disk.b]: [], [disk.chat]: [] });
  const ofProject = PROMPT_SECTIONS["refused-folder-project"];
  const [refused, artifacts = "", ...others] = await sectionsFor(disk.b, "one");
  assert.deepEqual([refused, others], [ofProject, []]);
  assert.ok(artifacts.includes(`The inbox (${inboxDirFor(disk.b)})`));
  assert.ok(artifacts.endsWith(`in ${scratchDirFor(disk.b)}.`) && !artifacts.includes("{{"));
  assert.ok((await sectionsFor(disk.a, "one")).at(-1)?.endsWith('\n- "/srv/$&"'));
  const [ofChat, , ...listed] = await sectionsFor(disk.chat, "two");
  assert.deepEqual([ofChat, listed], [PROMPT_SECTIONS["refused-folder-chat"], []]);
  const [, , folders = ""] = await sectionsFor(disk.chat, "sub");
  // "sub" has no entry of its own; the folder listed is the one added to "one", its topmost chat.
  assert.ok(folders.includes(`- "${added}" (`) && folders.includes(copyOf(added)));
  await mkdir(fromMac);
  assert.ok((await sectionsFor(disk.chat, "mac"))[2]?.includes(`- "${fromMac}" (`));
  assert.deepEqual(await sectionsFor(disk.chat, "one", "Write a title."), []);
});

test("what a command adds or changes in the inbox is moved out under a free name, and attachments stay", async () => {
  const [mine, other] = ["one", "two"].map((chat) => join(attachmentsDirFor(disk.a), chat)) as [
    string,
    string,
  ];
  for (const folder of [mine, other]) await mkdir(folder, { recursive: true });
  await writeFile(join(mine, "in.md"), "attached");
  // Stands for an attachment that reaches another chat while the command runs. It is new in the
  // inbox too, but must stay where it is.
  const attach = () => writeFile(join(other, "new.md"), "");
  const told = await run(
    disk.a,
    `cd '${mine}' && cp in.md notes.md && mkdir out && cp in.md out`,
    attach,
  );

  assert.ok(
    told.includes(`${join(mine, "notes.md")} was moved to ${join(disk.a, "notes (2).md")}`),
  );
  const texts = ["notes.md", "notes (2).md", "out/in.md"].map((name) =>
    readFile(join(disk.a, name), "utf8"),
  );
  // The project already had a "notes.md" with "text", which must not be overwritten, so the moved
  // file becomes "notes (2).md".
  assert.deepEqual(await Promise.all(texts), ["text", "attached", "attached"]);
  assert.deepEqual([await readdir(mine), await readdir(other)], [["in.md"], ["new.md"]]);

  const changed = join(mine, "in.md");
  assert.match(await run(disk.a, `echo more >> '${changed}'`), /in\.md was moved to .*in\.md\./);
  assert.equal(await readFile(join(disk.a, "in.md"), "utf8"), "attachedmore\n");

  // The command doesn't say what its script writes.
  await writeFile(changed, "attached");
  const script = await disk.put("A/edit.sh", `echo row >> '${changed}'`);
  // The command names only the script, so the change can't be found from its words. The project
  // got an "in.md" from the step before, hence "in (2).md".
  assert.match(await run(disk.a, `sh '${script}'`), /in\.md was moved to .*in \(2\)\.md\./);

  // Nothing would bring an uploaded one back.
  const uploaded = join(inboxDirFor(disk.a), "up.md");
  await writeFile(uploaded, "uploaded");
  assert.match(await run(disk.a, `echo more >> '${uploaded}'`), /up\.md was copied to .*up\.md\./);
  // `readFile` rejects when the file is gone, so this shows that the upload was copied out and not
  // moved.
  assert.ok(await readFile(uploaded));
});

test("a file that a script is still writing in the inbox isn't moved away when another command ends", async () => {
  const hooks = await load(disk.b);
  const folder = join(attachmentsDirFor(disk.b), "one");
  await mkdir(folder, { recursive: true });
  const file = join(folder, "budget.csv");
  await writeFile(file, "attached");
  // Beginning and ending a call are split, so that two calls can overlap.
  const begin = async (command: string, sessionID = "one") => {
    const call = { tool: "bash", sessionID, args: { command } };
    await hooks["tool.execute.before"](call, call);
    return async () => {
      const output = { text: "" };
      await hooks["tool.execute.answer"](call, output);
      return output.text;
    };
  };
  // Never ended, as no answer follows a refusal. The next step has to clear it, or it could hold
  // back the move below just as the running script does.
  await begin("a command that the member refuses");
  await beginStep(hooks, "one");

  const endScript = await begin("python3 fix.py", "sub");
  const endOther = await begin("ls");
  await writeFile(file, "half");
  assert.equal(await endOther(), "");
  // Had the file been moved when `ls` ended, this would start a new one with only " and half". The
  // full text at the end proves that it stayed in place.
  await appendFile(file, " and half");
  assert.match(await endScript(), /budget\.csv was moved to/);
  assert.equal(await readFile(join(disk.b, "budget.csv"), "utf8"), "half and half");
});

test("a reply that was cut off is continued once each time, three times in a row at most", async (t) => {
  const model = { providerID: "brivane", modelID: "zur" };
  const told = { agent: "plan", model, system: "Nobody is there." };
  const asked = {
    info: { role: "user", ...told },
    parts: [{ type: "text", text: "Go" }],
  };
  const messages: object[] = [asked];
  const sent: object[] = [];
  await fakeLocalServer(t, (body) => {
    const items = [disk.a, disk.b].map((path) => ({ id: path, path, workspaceType: "local" }));
    // A request without a body asks for the list of workspaces; one with a body is a message sent
    // to the chat. That message joins the history as a user's, so the next round sees it.
    if (body === undefined) return Response.json({ items });
    sent.push(body as object);
    messages.push({ info: { role: "user" }, ...(body as object) });
    return Response.json(true);
  });
  let archived: number | undefined;
  const client: EngineClient = {
    async call(method, path) {
      if (path.endsWith("/message")) return { data: [...messages] };
      if (path === "/session/one") return { data: { directory: disk.a, time: { archived } } };
      return chats.call(method, path);
    },
  };
  // The engine may tell the plugins of every folder that it serves.
  const plugins = await Promise.all([disk.a, disk.b].map((folder) => load(folder, client)));
  const sentAfter = async (finish: string, sessionID = "one") => {
    messages.push({ info: { id: `msg_${messages.length}`, role: "assistant", finish }, parts: [] });
    const event = { type: "session.idle", properties: { sessionID } };
    // Both folders' plugins hear each event twice and at the same time, yet a cut-off reply may
    // add only one message to `sent`.
    await Promise.all([...plugins, ...plugins].map((hooks) => hooks.event({ event })));
    return sent.length;
  };
  const counts = [await sentAfter("stop"), await sentAfter("length", "sub")];
  for (let cut = 0; cut < 4; cut += 1) counts.push(await sentAfter("length"));
  messages.push(asked);
  // In order: a finished reply and a cut one in the sub-agent's chat send nothing, four cuts send
  // three messages and then no more, and a new question from the member starts the count again.
  assert.deepEqual([...counts, await sentAfter("length")], [0, 0, 1, 2, 3, 3, 4]);
  // The second message is the telling one: the user message before it is already a continuation,
  // and the member's agent, model and system text must still carry over.
  assert.partialDeepStrictEqual(sent[1], { ...told, parts: [{ synthetic: true }] });

  archived = 1;
  messages.push(asked);
  assert.equal(await sentAfter("length"), 4, "the member has put the chat away");
});

test("a program that is installed during a chat is on the next command's PATH", async () => {
  const hooks = await load(disk.a);
  const path = async () => {
    const output = { env: { PATH: "/bin" } };
    await hooks["shell.env"]({}, output);
    return output.env.PATH.split(delimiter);
  };
  const folder = join(disk.home, ".cargo", "bin");
  assert.ok(!(await path()).includes(folder));
  await mkdir(folder, { recursive: true });
  // The same hooks are asked twice, so the folder has to be looked for at each command and not
  // just at loading.
  assert.deepEqual((await path()).slice(-2), [folder, "/bin"]);
});

test("when the project's drive goes silent during a turn, the agent is told and nothing hangs", async () => {
  const hooks = await load(disk.a);
  const prompt = await beginStep(hooks, "one");
  // `using` lets go of the drive when the test ends, also after a failed assertion.
  using drive = silenceDrive(disk.a);
  assert.deepEqual(await beginStep(hooks, "one"), prompt);
  const call = { tool: "read", sessionID: "one", args: { filePath: "notes.md" } };
  await assert.rejects(hooks["tool.execute.before"](call, call), /can't be reached now/);
  // A whole step and a read were asked for, but only one `stat` is left waiting on the drive.
  assert.deepEqual(drive.held, [`stat ${disk.a}`]);
});
