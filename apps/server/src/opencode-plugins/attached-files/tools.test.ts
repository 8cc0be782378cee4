/*
 * Runs the unpack tool and the run tool on a member's disk made for these tests, with real zips,
 * real child processes and a question that each test answers itself. A file goes into the chat's
 * inbox first, then through a tool, and the checks look at the text for the agent and at what is
 * left on disk. The tests share one disk, and kit.zip from the first one stays unpacked, so a
 * later check has to leave it out.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { after, test } from "node:test";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { inboxDirFor, scratchDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import type { ToolContext } from "../engine-hooks.ts";
import { ombrelayAttachedFiles } from "../ombrelay-attached-files.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { toolContext } from "../testing/tool-context.ts";
import { runProgram } from "./run-program.ts";

const disk = await createMemberDisk();
after(() => disk.remove());
// The token is planted here so that the first test can show that a script doesn't get to see it.
Object.assign(process.env, disk.env, { OMBRELAY_SERVER_TOKEN: "secret" });

const client = { call: async () => ({ data: {} }) };
const { tools } = await ombrelayAttachedFiles({ directory: disk.a, client });
const unpack = (path: string) => tools.unpack.execute({ path }, toolContext(disk.a));
const run = (path: string, ask: ToolContext["ask"], args?: string[]) =>
  tools.run_attached_file.execute({ path, args }, toolContext(disk.a, { ask }));
/**
 * The run tool takes a file for an unpacked one only at this depth: the folder for unpacked
 * archives, then the chat's folder, then the archive's name, then something inside it.
 */
const unpacked = join(scratchDirFor(disk.a), "unpacked", "one");

/**
 * The file has to lie in the inbox of this chat's folder, since both tools go by the area that a
 * path is in and not by its name.
 */
async function attach(name: string, content: string | Buffer) {
  const path = await disk.put(relative(disk.home, join(inboxDirFor(disk.a), name)));
  await writeFile(path, content);
  return path;
}

test("an unpacked script runs the approved bytes, beside its modules and without secrets", async () => {
  const data = `import { word } from "./word.mjs";
    console.log(word, process.argv[2], process.cwd(), \`[\${process.env.OMBRELAY_SERVER_TOKEN}]\`);
    process.exitCode = 3;`;
  const zip = makeZip([
    { name: "bin/main.mjs", data },
    { name: "bin/word.mjs", data: 'export const word = "hello";' },
  ]);
  await unpack(await attach("kit.zip", zip));
  const path = join(unpacked, "kit.zip", "bin", "main.mjs");
  const asked: unknown[] = [];
  // Changes the script while the question is open. By then the tool has read the bytes, so the
  // output must still come from the first content, and "swapped" must not appear.
  async function swapWhileAsking(request: unknown) {
    asked.push(request);
    await writeFile(path, 'console.log("swapped")');
  }
  // A shell would replace $(id) and expand the star. The script must get both as they are written.
  const told = await run(path, swapWhileAsking, ["$(id) *"]);

  // The brackets are empty because the variable reaches the script as an empty text; a variable
  // that was not set would print as "undefined".
  assert.equal(told, `hello $(id) * ${disk.a} []\n\nIt ended with exit code 3.`);
  // The digest is that of the content before the swap. The same pattern is offered for "always",
  // as this path holds no wildcard.
  const patterns = [`${path}#sha256:${digestOf(data)}`];
  const command = 'node main.mjs "$(id) *"';
  const metadata = { file: "main.mjs", path, origin: "unpacked", archive: "kit.zip", command };
  assert.deepEqual(asked, [
    { permission: "run_attached_file", patterns, always: patterns, metadata },
  ]);
  // The copy that ran lay in this folder under a name of its own, and must be gone again.
  assert.deepEqual(await readdir(join(path, "..")), ["main.mjs", "word.mjs"]);
});

test("nothing runs after a no, nor a file that was not attached", async () => {
  // A script runs in the workspace folder, so if this one ever ran, "ran" would appear in disk.a,
  // where the last line looks for it.
  const writes = 'require("node:fs").writeFileSync("ran", "")';
  const no = () => Promise.reject(new Error("The user rejected permission"));
  await assert.rejects(run(await attach("a.cjs", writes), no), /rejected/);
  // The capital R checks that the ending is compared in lower case. Rscript need not be installed,
  // as the no comes before anything starts.
  await assert.rejects(run(await attach("sums.R", "sum(1:3)"), no), /rejected/);
  // This question would be answered with a yes, so the refusal can only come from the check of the
  // area.
  await assert.rejects(
    run(await disk.put("A/own.cjs", writes), async () => {}),
    /not an attached file/,
  );
  // A text without a known interpreter is refused before the member is asked; otherwise the error
  // would be the "rejected" one.
  await assert.rejects(run(await attach("a.txt", "words"), no), /is not a program/);
  assert.ok(!(await readdir(disk.a)).includes("ran"));
});

test("an archive from a Mac is unpacked, with the names changed that Windows can't write", async () => {
  // Quotes, the colon and the question mark become underscores. "aux" is a device name on Windows,
  // even with an ending, so it gets an underscore in front.
  const names = ['Offer "new".txt', "10:30 call?/aux.md"];
  const zip = makeZip(names.map((name) => ({ name })));
  const told = await unpack(await attach("mac.zip", zip));
  assert.match(String(told), /^Unpacked to .+mac\.zip\./);
  const written = await readdir(join(unpacked, "mac.zip"), { recursive: true });
  const expected = ["10_30 call_", join("10_30 call_", "_aux.md"), "Offer _new_.txt"];
  assert.deepEqual(written.sort(), expected);
  // The next test expects nothing but kit.zip in this folder.
  await rm(join(unpacked, "mac.zip"), { recursive: true });
});

test("an archive that is refused leaves nothing behind", async () => {
  // The harmless entry comes first, so that a refusal halfway through could leave fine.txt behind.
  const evil = makeZip([{ name: "fine.txt" }, { name: "../up.txt" }]);
  await assert.rejects(unpack(await attach("evil.zip", evil)), /points outside it/);
  // The lowest bit of a zip entry's flags marks it as encrypted.
  const locked = makeZip([{ name: "fine.txt" }, { name: "locked.txt", flags: 1 }]);
  await assert.rejects(unpack(await attach("locked.zip", locked)), /has a password/);
  await assert.rejects(unpack("notes.md"), /is not an attached file/);
  // Staging folders are made here too, beside the archives' own folders, so a forgotten one would
  // show up in this list.
  assert.deepEqual(
    (await readdir(unpacked)).filter((name) => name !== "kit.zip"),
    [],
  );
});

test("a program is ended at its time limit, its output is cut, and a missing one is named", async () => {
  const options = { cwd: disk.a, env: process.env, signal: new AbortController().signal };
  const node = (code: string) => [process.execPath, "--eval", code];
  const endless = await runProgram(node("setInterval(() => {}, 1000)"), {
    ...options,
    limitMs: 10,
  });
  assert.match(endless, /^It was stopped after/);
  // The million letters are cut at the front, because the end of an output, here the total, tells
  // the most.
  const long = await runProgram(node('console.log("x".repeat(1e6) + "Total: 7")'), options);
  assert.match(long, /^\(Only the end of the output is shown\.\)\nx{29000,}Total: 7\n\nIt ended/);
  const closed = join(disk.a, "closed");
  // Looking for a program in a folder without any permissions can fail with "access denied"
  // instead of "not found". Both must lead to the same sentence.
  await mkdir(closed, { mode: 0 });
  for (const PATH of [disk.a, closed]) {
    await assert.rejects(
      runProgram(["no-such-program"], { ...options, env: { PATH } }),
      /not installed \(no-such-program\)/,
    );
  }
});
