/*
 * Runs sample commands through the path finders and compares the results with what a shell in a
 * fixed folder would touch. Two tables, one for POSIX shells and one for Windows, turn their rows
 * into tests of `shellPaths`, while single tests cover nesting depth, wrappers, redirections and
 * switches. The folder, home and variables are passed in as plain values, so the results don't
 * depend on the machine.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { programsOf } from "./follow.ts";
import { shellPaths } from "./named-paths.ts";
import { reachedPaths } from "./reached-paths.ts";
import { stages } from "./words.ts";

const HERE_DOCUMENT = "cat <<EOF\n/here/doc\nEOF";

// Expected paths stand in the order found, repeats included. In "cd -P ../up && ls ./z", "/up"
// comes once from the word and once from the folder change. A bare "x" is missing because it may
// be anything but a path.
for (const [command, named] of [
  ["cd sub && cat x", ["/chat/sub"]],
  ["cd sub && cat ./x", ["/chat/sub", "/chat/sub/x"]],
  ["cd -P ../up && ls ./z", ["/up", "/up", "/up/z"]],
  ["cd && ls ./d", ["/chat/d"]],
  ["ls \\$HOME/docs", ["/chat/$HOME/docs"]],
  ["ls My\\ Documents/x", ["/chat/My Documents/x"]],
  ["echo a # rm /x", ["/x"]],
  ["cat $NOPE/x", ["/chat/$NOPE/x"]],
  [`cat $X/y \${x}/y`, ["/xval/y", "/xval/y"]],
  ["cat < in.txt > out/o.txt", ["/chat/out/o.txt"]],
  [HERE_DOCUMENT, ["/here/doc"]],
  ["bash -c 'rm -rf /tmp/x; ls ~/y'", ["/tmp/x", "/home/m/y", "/chat/rm -rf /tmp/x; ls ~/y"]],
  ["git -C '~/my repo' log", ["/home/m/my repo"]],
  [
    `python3 -c "import os; os.system('cd /tmp; rm -rf y')"`,
    ["/chat/cd /tmp; rm -rf y", "/tmp", "/tmp"],
  ],
  ["python build.py -c /opt/x", ["/opt/x", "/opt/x"]],
  [`python3 -c "print('\\n'.join(['a']))"`, []],
  [`python3 -c "x = 10 / 2  # '/etc/y'"`, ["/etc/y"]],
  [`uv run python -c "open('~/notes.txt')"`, ["/home/m/notes.txt"]],
] as const) {
  test(`${JSON.stringify(command)} names ${named.join(", ") || "no path"}`, () => {
    const reading = { folder: "/chat", home: "/home/m", env: { X: "/xval" }, windows: false };
    assert.deepEqual(shellPaths(command, reading), named);
  });
}

test("a shell in the fourth shell is no longer read as a command", () => {
  const nested = (depth: number): string => {
    const inner = depth > 1 ? nested(depth - 1) : "cd /end/x";
    // Quotes and backslashes of the inner command get a backslash, so that one round of unquoting
    // restores it at that level.
    return `bash -c "${inner.replace(/["\\]/g, "\\$&")}"`;
  };
  const reading = { folder: "/chat", home: "/home/m", env: {}, windows: false };
  const isRead = (depth: number) => shellPaths(nested(depth), reading).includes("/end/x");
  // The outermost command is read at depth 0. With three shells "cd /end/x" is read at depth 3,
  // the last one allowed; with four, depth 3 only reaches the innermost "bash -c".
  assert.deepEqual([isRead(3), isRead(4)], [true, false]);
});

test("the program of every statement is found behind its wrappers", () => {
  const command = "A=1 sudo -u m rm x && echo $(git log) | xargs -n 1 /bin/cat; command -v node";
  assert.deepEqual(programsOf(command, false), ["rm", "echo", "git", "cat"]);
});

test("a statement knows what feeds it and what it writes", () => {
  // The numbers are positions in `words`: "in.txt" is 1 and "out/o.txt" is 2. The partial
  // comparison lets a statement have further fields.
  assert.partialDeepStrictEqual(stages("cat < in.txt > out/o.txt | sort <(ls a) b", false), [
    { words: ["cat", "in.txt", "out/o.txt"], piped: false, input: [1], output: new Set([2]) },
    { words: ["sort", "ls", "a", "b"], piped: true, input: [1, 2], output: new Set() },
  ]);
});

// Commands with a backslash before a space are read twice, once with it as a separator and once as
// an escape, so their rows list the paths of both readings.
for (const [command, named] of [
  ["cd /d D:\\work && del x\\y.txt", ["D:\\work", "D:\\work", "D:\\work\\x\\y.txt"]],
  ["cd /d/work && dir .\\x", ["D:\\work", "D:\\work", "D:\\work\\x"]],
  ["type %USERPROFILE%\\a.txt 2>/dev/null", ["C:\\Users\\m\\a.txt"]],
  ["ls /d/work/My\\ Files/x", ["D:\\work\\My\\", "C:\\chat\\Files\\x", "D:\\work\\My Files\\x"]],
  ["dir D:\\logs\\ /b", ["D:\\logs", "D:\\logs \\b"]],
  [
    "cmd //c 'del %LOCALAPPDATA%\\x'",
    ["C:\\Users\\m\\AppData\\Local\\x", "C:\\chat\\del C:\\Users\\m\\AppData\\Local\\x"],
  ],
  ['cat "%userprofile%/x"', ["C:\\Users\\m\\x"]],
] as const) {
  test(`on Windows ${JSON.stringify(command)} names ${named.join(", ")}`, () => {
    const env = { LOCALAPPDATA: "C:\\Users\\m\\AppData\\Local" };
    const reading = { folder: "C:\\chat", home: "C:\\Users\\m", env, windows: true };
    assert.deepEqual(shellPaths(command, reading), named);
  });
}

test("on Windows a switch is no drive", () => {
  const reading = { folder: "C:\\chat", home: "C:\\Users\\m", env: {}, windows: true };
  assert.deepEqual(reachedPaths("dir /s /b", reading).paths, []);
});
