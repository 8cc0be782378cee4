/*
 * Puts tool calls through the folder guard on a disk made for this run, and compares the whole
 * sentence of the refusal. Undefined means that the guard let the call pass, and the engine's own
 * permission rules come next. The tests share the disk and its records of projects and chats, so
 * they depend on their order: those that change the project record put plain entries for A, B and
 * the chat's folder back at their end, and those about added folders set the chat's entry first.
 */
import assert from "node:assert/strict";
import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { keptInboxDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { MISSING_FOLDER_SETTINGS } from "../engine-settings.ts";
import { createMemberDisk, type MemberDisk } from "../testing/member-disk.ts";
import { createFolderGuard, type GuardOptions } from "./folder-guard.ts";
import {
  chatRefusal,
  keptRefusal,
  plenvoFolderReadRefusal,
  plenvoFolderWriteRefusal,
  projectRefusal,
  projectsSearchRefusal,
  removedFolderRefusal,
  repositoryRefusal,
  runRefusal,
  unreadableRecordRefusal,
} from "./refusals.ts";
import { readToolCall } from "./tool-calls.ts";

let disk: MemberDisk;
before(async () => {
  disk = await createMemberDisk();
  // The target is relative to A, so `link/notes.md` in A is B's `notes.md`.
  await symlink("../B", join(disk.a, "link"));
  await disk.put("repository/inside/x");
  await disk.put("docs/private/again/x");
  await disk.put("docs/x");
  await symlink(disk.b, join(disk.home, "docs", "link"));
});
after(() => disk.remove());

/** The sentence that refuses the call, or none. */
async function refusal(tool: string, args: object, options: Partial<GuardOptions> = {}) {
  // Without options the call comes from project A, and the work tree "/" stands for no repository.
  // The session is "one", the key under which the tests record a chat's folders.
  const guarded = { directory: disk.a, worktree: "/", env: disk.env, ...options };
  // The guard may rewrite paths in `args` itself, so a test that keeps the object can see
  // afterwards what the engine would get.
  const call = await readToolCall({ tool, sessionID: "one", args }, guarded.directory, disk);
  return createFolderGuard(guarded)(call).then(
    () => undefined,
    (error: Error) => error.message,
  );
}
const read = (filePath: string, options?: Partial<GuardOptions>) =>
  refusal("read", { filePath }, options);

test("a project's chat reaches its own places and no other project's", async () => {
  const refused = projectRefusal(disk.b);
  assert.equal(await read("notes.md"), undefined);
  assert.equal(await read("../B/notes.md"), refused);
  assert.equal(await read("link/notes.md"), refused);
  assert.equal(await refusal("grep", { pattern: "x", path: disk.b }), refused);
  assert.equal(await refusal("bash", { command: "ls", workdir: "../B" }), refused);
  // The file that is updated is A's own. Only the place it moves to is refused.
  const patchText = "*** Update File: notes.md\n*** Move to: ../B/notes.md";
  assert.equal(await refusal("apply_patch", { patchText }), refused);
  // The engine asks the member about the rest.
  assert.equal(await read(join(disk.home, "docs", "x")), undefined);
  assert.equal(await refusal("glob", { pattern: "*" }), undefined);

  await disk.setProjects({ [disk.a]: [disk.b], [disk.b]: [] });
  assert.equal(
    await read("../B/notes.md"),
    undefined,
    "a folder given to the project counts at once",
  );
  await disk.setProjects({ [disk.a]: [], [disk.b]: [], [disk.chat]: [] });
});

test("a command's content search can't start above another project's folder", async () => {
  const clients = join(disk.home, "clients");
  const [ada, bo] = [join(clients, "ada"), join(clients, "bo")];
  await disk.put("clients/ada/x");
  await disk.put("clients/bo/x");
  await disk.put("clients/none/x");
  const refused = projectsSearchRefusal(clients);
  await disk.setProjects({ [ada]: [], [bo]: [], [disk.chat]: [] });
  // Neither directory owns both clients: ada lacks bo, and the chat lacks both. A search from the
  // folder above would read what is closed to them.
  for (const directory of [ada, disk.chat]) {
    // Only searches through contents count. The third row starts at a folder with no project below
    // it, and the fourth reads names, not contents.
    for (const [command, expected] of [
      [`grep -r tea ${clients}`, refused],
      [`cd ${clients} && grep -rn tea .`, refused],
      [`grep -r tea . ${clients}/none`, undefined],
      [`ls ${clients}; find ${clients} -name x`, undefined],
    ] as const) {
      assert.equal(await refusal("bash", { command }, { directory }), expected, command);
    }
    // The command names no path, so the search starts in its working folder.
    const workdir = { command: "grep -r tea", workdir: clients };
    assert.equal(await refusal("bash", workdir, { directory }), refused);
    // The search tool passes here, because the engine asks the member before it looks outside the
    // chat's folder.
    const search = { pattern: "tea", path: clients };
    assert.equal(await refusal("grep", search, { directory }), undefined);
  }
  // Now both projects below `clients` are ada's own, so the same search from above has nothing
  // closed to reach.
  await disk.setProjects({ [ada]: [bo], [bo]: [], [disk.chat]: [] });
  const command = "grep -r tea ..";
  assert.equal(await refusal("bash", { command }, { directory: ada }), undefined);
  await disk.setProjects({ [disk.a]: [], [disk.b]: [], [disk.chat]: [] });
});

test("a moved chat's attachments are to be attached again, since their folder can't be added", async () => {
  const inbox = keptInboxDirFor(disk.b, disk.env)!;
  const file = join(inbox, "contract.txt");
  for (const directory of [disk.a, disk.chat]) {
    assert.equal(await read(file, { directory }), plenvoFolderReadRefusal(file));
    // The guard tells a change from a read by the paths that the command removes or writes, and
    // words the refusal accordingly.
    const commands = {
      [`cat ${file}`]: plenvoFolderReadRefusal,
      [`rm ${file}`]: plenvoFolderWriteRefusal,
    };
    for (const [command, refused] of Object.entries(commands)) {
      assert.equal(await refusal("bash", { command }, { directory }), refused(file), command);
    }
  }
});

test("the engine asks about what a link in the project leads to, and not about the link", async () => {
  const outside = join(disk.home, "docs", "x");
  await symlink(outside, join(disk.a, "todo.md"));
  for (const tool of ["read", "write"]) {
    const args = { filePath: "todo.md" };
    assert.equal(await refusal(tool, args), undefined);
    assert.deepEqual(args, { filePath: outside });
  }
  const patch = { patchText: "*** Update File: notes.md\n*** Update File: todo.md\n+tea" };
  assert.equal(await refusal("apply_patch", patch), undefined);
  // Only the path that leads out is replaced. `notes.md` stays as it was written.
  const changed = `*** Update File: notes.md\n*** Update File: ${outside}\n+tea`;
  assert.equal(patch.patchText, changed);
});

test("the engine asks about nothing in the project's folders, also when a link to them is named", async () => {
  const docs = join(disk.home, "docs");
  await disk.setProjects({ [disk.a]: [docs], [disk.b]: [], [disk.chat]: [] });
  for (const [folder, name] of [
    [disk.a, "notes.md"],
    [docs, "x"],
  ] as const) {
    // The shortcut lies outside the project, so the engine would ask about it as written. The
    // guard puts in the real path, which is in the project or in a folder given to it.
    const shortcut = join(disk.home, `shortcut to ${name}`);
    await symlink(folder, shortcut);
    const args = { filePath: join(shortcut, name) };
    assert.equal(await refusal("read", args), undefined);
    assert.deepEqual(args, { filePath: join(folder, name) });
  }
  await disk.setProjects({ [disk.a]: [], [disk.b]: [], [disk.chat]: [] });
});

test("the repository around a project isn't the project's", async () => {
  const [directory, worktree] = [disk.a, join(disk.home, "repository")];
  const refused = repositoryRefusal(join(worktree, "inside"), worktree);
  assert.equal(await read(join(worktree, "inside", "x"), { directory, worktree }), refused);
  // The same file with no repository around the project: the guard leaves it to the engine, which
  // may ask the member.
  assert.equal(await read(join(worktree, "inside", "x"), { directory, worktree: "/" }), undefined);
});

test("in a home that is a repository, the app's folders are open, and commands read the member's", async () => {
  const worktree = disk.home;
  const docs = join(disk.home, "docs");
  const output = join(disk.roots.engine.data, "tool-output", "1");
  assert.equal(await read(output, { worktree }), undefined);
  assert.equal(await read(join(docs, "x"), { worktree }), projectRefusal(docs));
  // Where the repository is the whole home, a command may read in it but not change anything
  // there. The last row is only a read, yet B is another project and stays closed.
  for (const [command, refused] of [
    [`echo a > ${disk.roots.engine.tmp}/x; . ~/.nvm/nvm.sh; cat ~/docs/x`, undefined],
    ["rm ~/docs/x", projectRefusal(docs)],
    ["echo a >> ~/docs/x", projectRefusal(docs)],
    ["cat ~/B/notes.md", projectRefusal(disk.b)],
  ] as const) {
    assert.equal(await refusal("bash", { command }, { worktree }), refused, command);
  }
  // `make clean` names no path. The folder that a command runs in counts as changed, so this is
  // refused where a plain read would pass.
  const elsewhere = { command: "make clean", workdir: "../docs" };
  assert.equal(await refusal("bash", elsewhere, { worktree }), projectRefusal(docs));
});

test("a chat without a project reaches the folders added to it, until they are taken off", async () => {
  const chat = { directory: disk.chat };
  const docs = join(disk.home, "docs");
  const inDocs = (...names: string[]) => read(join(docs, ...names), chat);
  // `scheduled` is left out of the entry unless it is given.
  const set = (folders: string[], removed: string[] = [], scheduled?: true) =>
    disk.setChats({ one: { folders, removed, ...(scheduled && { scheduled }) } });

  assert.equal(await read("../B/notes.md", chat), chatRefusal(disk.b));
  await set([docs]);
  assert.equal(await inDocs("x"), undefined);
  // The path as written is in the added `docs`, but the link in it leads to B, which wasn't added.
  assert.equal(await inDocs("link", "notes.md"), chatRefusal(disk.b));
  // An added folder may be read, but deleting in it is still refused.
  const deleted = keptRefusal(join(docs, "x"), "gone");
  assert.equal(await refusal("bash", { command: `rm ${docs}/x` }, chat), deleted);

  const inner = join(docs, "private");
  // The deepest entry around a path decides. For `private/x` that is the removed `private`, and
  // for `private/again/x` it is `again`, which was added below it.
  await set([docs, join(inner, "again")], [inner]);
  assert.equal(await inDocs("private", "x"), removedFolderRefusal(inner));
  assert.equal(await inDocs("private", "again", "x"), undefined);
  const byWildcard = await refusal("bash", { command: `cat ${disk.home}/d*/p*/x` }, chat);
  assert.equal(byWildcard, removedFolderRefusal(inner));

  // The chat has B, but a scheduled run may not use it, and the refusal says so in its own words.
  await set([disk.b], [], true);
  assert.equal(await read("../B/notes.md", chat), runRefusal(disk.b));
});

test("the chat's own folder stays its own, whether it was added or taken off", async () => {
  for (const entry of [{ folders: [disk.chat] }, { removed: [disk.chat] }]) {
    await disk.setChats({ one: entry });
    // Each half tests one entry: as an added folder, the chat's own would refuse the `rm`, and as
    // a removed one, the `cat`.
    const command = `rm ${disk.chat}/old.md; cat notes.md`;
    assert.equal(await refusal("bash", { command }, { directory: disk.chat }), undefined);
  }
});

test("a chat that names its folder by the home's link or by its real path has its added folders", async () => {
  const link = join(disk.home, "home-link");
  await symlink(disk.home, link);
  await disk.setChats({ one: { folders: [disk.b] } });
  const env = { ...disk.env, OMBRELAY_MEMBER_HOME: link };
  // If either form weren't recognised as the chat folder, the guard would take it for a project,
  // which has no added folders.
  for (const directory of [disk.chat, disk.chat.replace(disk.home, link)]) {
    assert.equal(await read("../B/notes.md", { directory, env }), undefined);
  }
});

test("records that can't be read open nothing", async () => {
  const chat = { directory: disk.chat };
  const docs = join(disk.home, "docs");
  await disk.setChats("{");
  // It can't be known whether `docs` was added, so the refusal blames the record and not the
  // folder.
  assert.equal(await read(join(docs, "x"), chat), unreadableRecordRefusal(docs));
  assert.equal(await read("notes.md", chat), undefined);
  const output = join(disk.roots.engine.data, "tool-output", "1");
  assert.equal(await read(output, chat), undefined, "the engine's own long answers stay readable");

  await disk.setProjects("{");
  assert.equal(await read("../B/notes.md"), unreadableRecordRefusal(disk.b));
  assert.equal(await refusal("bash", { command: "ls ../docs" }), unreadableRecordRefusal(docs));
  // The chat's own folder is recognised before the project record is needed.
  assert.equal(await read("notes.md"), undefined);
  await disk.setProjects({ [disk.a]: [], [disk.b]: [], [disk.chat]: [] });
});

test("without the member's home every call that names a path is refused", async (t) => {
  // The guard logs the missing setting, which would only clutter the test's output.
  t.mock.method(console, "error", () => {});
  const options = { env: { ...disk.env, OMBRELAY_MEMBER_HOME: " " } };
  assert.equal(await read("notes.md", options), MISSING_FOLDER_SETTINGS);
  // `ls` names no path, but the folder that it runs in counts as one. The web call below has none,
  // so it passes before the setting is checked.
  assert.equal(await refusal("bash", { command: "ls" }, options), MISSING_FOLDER_SETTINGS);
  assert.equal(await refusal("webfetch", { url: "https://example.com" }, options), undefined);
});

test("whoever wants to know hears of each own file before it is read", async () => {
  const heard: string[] = [];
  const onOwnRead = async (path: string) => void heard.push(path);
  await read("notes.md", { onOwnRead });
  await read("/etc/hosts", { onOwnRead });
  await refusal("write", { filePath: "notes.md" }, { onOwnRead });
  // `/etc/hosts` isn't the chat's own, and the write isn't a read. The path is reported in full,
  // not as the call named it.
  assert.deepEqual(heard, [join(disk.a, "notes.md")]);
});
