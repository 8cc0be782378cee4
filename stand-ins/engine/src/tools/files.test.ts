/*
 * Runs the built-in file tools on real files in one temporary folder, which is made before the
 * tests and removed after them. Most tests put files there, call a tool by its name and then
 * compare what is on disk, also after a refusal, since a refused change must leave the file as it
 * was. The tests share the folder, so each uses file names of its own.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { promisify } from "node:util";
import { createTestContext } from "./fixture-context.ts";
import { createBuiltInTools } from "./index.ts";

let folder: string;
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "tools-"));
});
after(() => rm(folder, { recursive: true }));

const pathOf = (name: string) => join(folder, name);
/**
 * Latin-1 maps each byte to one character and back, so tests can write bytes that aren't valid
 * UTF-8 and compare files byte for byte.
 */
const textOf = (name: string) => readFile(pathOf(name), "latin1");

async function put(name: string, text: string) {
  await mkdir(dirname(pathOf(name)), { recursive: true });
  await writeFile(pathOf(name), text, "latin1");
}

/**
 * Builds a new set of tools for each call. A test about calls that run side by side has to take
 * its tool from one set instead.
 */
function call(name: string, args: Record<string, unknown>, context = createTestContext().context) {
  const tools = createBuiltInTools({ directory: folder, environment: process.env });
  return tools.find((tool) => tool.name === name)!.run(args, context);
}

// A row has either "becomes", the text after the edit, or "fails", a pattern for the error. The
// "$&" row shows that the new text goes in literally, and "\xe9" is a lone byte that no UTF-8 text
// can hold.
for (const { name, text, args, becomes, fails } of [
  { name: "a unique piece", text: "a b c", args: ["b", "$&"], becomes: "a $& c" },
  { name: "a piece that stands twice", text: "a b b", args: ["b", "x"], fails: /2 times/ },
  { name: "all of them", text: "a b b", args: ["b", "x", true], becomes: "a x x" },
  {
    name: "other blanks",
    text: "if (a) {\n\treturn 1;\n}",
    args: ["  return 1;", ""],
    fails: /Line 2/,
  },
  {
    name: "Windows line breaks",
    text: "a\r\nb\r\n",
    args: ["a\nb", "c\nd"],
    becomes: "c\r\nd\r\n",
  },
  { name: "a file that isn't UTF-8", text: "caf\xe9 b", args: ["b", "x"], fails: /damage/ },
] as const) {
  test(`edit ${becomes === undefined ? "refuses" : "takes"} ${name}`, async () => {
    await put("edited.txt", text);
    const [oldString, newString, replaceAll] = args;
    const run = call("edit", { filePath: "edited.txt", oldString, newString, replaceAll });
    if (fails) await assert.rejects(run, fails);
    else await run;
    // A row without "becomes" was refused, so the file must still have its first text.
    assert.equal(await textOf("edited.txt"), becomes ?? text);
  });
}

test("a patch adds, changes, moves and deletes files", async () => {
  // "two" stands here twice. The patch's "@@ three" places the hunk after that line, so only the
  // second one turns into 2.
  await put("old/a.txt", "one\ntwo\nthree\ntwo\n");
  await put("gone.txt", "bye");
  const patchText = `*** Begin Patch
*** Add File: new/b.txt
+hello
*** Update File: old/a.txt
*** Move to: moved.txt
@@ three
-two
+2
*** Delete File: gone.txt
*** End Patch`;
  await call("apply_patch", { patchText });
  assert.equal(await textOf("new/b.txt"), "hello\n");
  assert.equal(await textOf("moved.txt"), "one\ntwo\nthree\n2\n");
  for (const name of ["old/a.txt", "gone.txt"]) await assert.rejects(textOf(name), /ENOENT/);
});

test("a patch with one part that doesn't fit changes nothing", async () => {
  await put("kept.txt", "as it was\n");
  // The first step deletes kept.txt only in memory, and the second then finds no file to update.
  // The error comes before anything is written, so kept.txt stays and half.txt never appears. The
  // Begin and End lines are left out here, and the steps are read all the same.
  const patchText = `*** Delete File: kept.txt
*** Update File: kept.txt
-not there
*** Add File: half.txt
+half`;
  await assert.rejects(call("apply_patch", { patchText }), /kept.txt doesn't exist/);
  assert.equal(await textOf("kept.txt"), "as it was\n");
  await assert.rejects(textOf("half.txt"), /ENOENT/);
});

test("changes asked for at once all arrive", async () => {
  await put("busy.txt", "0 1 2 3 4");
  const tools = createBuiltInTools({ directory: folder, environment: process.env });
  const edit = tools.find((tool) => tool.name === "edit")!;
  const { context } = createTestContext();
  // All five edits start before the first has finished. Each writes the whole file back, so
  // without turns one that had read "0 1 2 3 4" early would wipe out the others' changes.
  const changes = ["0", "1", "2", "3", "4"].map((digit) =>
    edit.run({ filePath: "busy.txt", oldString: digit, newString: `<${digit}>` }, context),
  );
  await Promise.all(changes);
  assert.equal(await textOf("busy.txt"), "<0> <1> <2> <3> <4>");
});

test("a long file is read in pieces that join", async () => {
  const lines = Array.from({ length: 4_100 }, (_, index) => `line ${index + 1}`);
  await put("long.txt", `${lines.join("\r\n")}\r\n`);
  const read: string[] = [];
  // Follows the offset that each answer names for the next piece, and ends with the answer that
  // names none.
  for (let offset: string | undefined = "1"; offset; ) {
    const { output } = await call("read", { filePath: "long.txt", offset: Number(offset) });
    // Lines of the file start with their number; the rest of the answer is dropped.
    read.push(...output.split("\n").filter((line) => /^\d/.test(line)));
    offset = /offset (\d+)/.exec(output)?.[1];
  }
  // A gap or an overlap between two pieces would show up here, as would a carriage return left at
  // the end of a line.
  assert.deepEqual(
    read,
    lines.map((line, index) => `${index + 1}\t${line}`),
  );
});

test("a file outside the folder is asked about by its own folder, and a refusal leaves it alone", async () => {
  // This path begins with the folder's own name, so a plain comparison of prefixes would wrongly
  // take it for a path inside.
  const outside = `${folder}-outside/notes/new.txt`;
  const { context, asked } = createTestContext({ refuses: "external_directory" });
  const run = call("write", { filePath: outside, content: "x" }, context);
  await assert.rejects(run, /refused/);
  // The context notes a question before it refuses it, so the question can be checked even though
  // the call failed.
  assert.deepEqual(asked[0]?.patterns, [`${folder}-outside/notes/*`]);
  await assert.rejects(readFile(outside), /ENOENT/);
});

test("searches leave out what ignore files name, unless a later rule takes it back", async () => {
  await put("web/.gitignore", "*.log\nbuild/\n");
  await put("web/deep/.gitignore", "!kept.log\n");
  // Each file tests one rule: a.log falls to "*.log", build/a.ts to "build/", and deep/kept.log is
  // taken back by the deeper ignore file. node_modules is left out although neither ignore file
  // names it.
  for (const name of ["a.ts", "a.log", "build/a.ts", "deep/kept.log", "node_modules/x/a.ts"]) {
    await put(`web/${name}`, "needle\n");
  }
  const found = await call("glob", { pattern: "**/a.*", path: "web" });
  assert.equal(found.output, pathOf("web/a.ts"));
  const { output } = await call("grep", { pattern: "(?i)^NEEDLE$", path: "web" });
  assert.equal(
    output,
    `${pathOf("web/a.ts")}\n  1: needle\n\n${pathOf("web/deep/kept.log")}\n  1: needle`,
  );
});

test("a search whose expression runs away ends with the stop", async () => {
  // The "b" at the end makes the match fail, but only after trying the countless ways to split 60
  // letters among the nested groups. A search on the test's own thread would also keep the 200 ms
  // timer from firing.
  await put("trap/a.txt", `${"a".repeat(60)}b`);
  const abort = AbortSignal.timeout(200);
  const { context } = createTestContext({ abort });
  await assert.rejects(call("grep", { pattern: "(a+)+$", path: "trap" }, context), /time/i);
});

test("a write-protected file is refused, and stays as it was", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async () => {
  await put("protected.txt", "kept");
  await chmod(pathOf("protected.txt"), 0o444);
  const args = { filePath: pathOf("protected.txt"), content: "lost" };
  // The async wrapper turns an error thrown at once into a rejection, so both kinds count.
  await assert.rejects(async () => call("write", args), /EACCES/);
  assert.equal(await textOf("protected.txt"), "kept");
});

test("a write that finds no room leaves the file as it was", {
  skip: process.platform === "win32",
}, async () => {
  await put("kept.sh", "precious");
  await chmod(pathOf("kept.sh"), 0o700);
  const program = `
    import { writeText } from ${JSON.stringify(import.meta.resolve("./text-files.ts"))};
    await writeText(${JSON.stringify(pathOf("kept.sh"))}, "x".repeat(1e6));`;
  // The shell limits the size of files to 8 blocks, a few KiB, and then becomes Node, which
  // inherits the limit. After the script, "sh -c" takes its arguments from $0 on: the Node binary,
  // then the program. A process of its own keeps the limit away from the other tests.
  const limited = ["-c", 'ulimit -f 8; exec "$0" --input-type=module --eval "$1"'];
  const run = promisify(execFile)("sh", [...limited, process.execPath, program]);
  // The error of execFile includes what the child wrote to stderr, which is where EFBIG shows.
  await assert.rejects(run, /EFBIG/);
  assert.equal(await textOf("kept.sh"), "precious");

  await call("write", { filePath: "kept.sh", content: "new" });
  assert.equal(await textOf("kept.sh"), "new");
  // The file's mode must survive the write; a file put in its place with the default mode would
  // lose it.
  assert.equal((await stat(pathOf("kept.sh"))).mode & 0o777, 0o700);
  // Covers both writes, the failed one and the one that went through: neither may leave a
  // temporary file behind.
  assert.deepEqual(
    (await readdir(folder)).filter((name) => name.endsWith(".tmp")),
    [],
  );
});
