/*
 * Calls openLocalPath on real files, folders and links, with a shell that only records what it was
 * asked to do. The returned message and the recorded calls are compared as one list, so a case
 * that expects the message alone also proves that nothing was opened or shown.
 */
import assert from "node:assert/strict";
import * as fs from "node:fs/promises";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { type OpenLocalNeeds, openLocalPath } from "./open-local-path.ts";

async function setUp(t: TestContext) {
  const names = [
    "plan.md",
    "Setup.EXE",
    "a.exe. ",
    ".bat",
    "Tool.app/Contents/x",
    "notes",
    "script",
  ];
  const folder = await temporaryFolder(t, Object.fromEntries(names.map((name) => [name, ""])));
  // Only the owner may execute it, and it has no extension, so the permission alone marks it as a
  // program.
  await fs.chmod(join(folder, "script"), 0o744);
  // The name promises a document, but the link leads to an application bundle. The expected call
  // therefore names Tool.app, the link's target.
  await fs.symlink(join(folder, "Tool.app"), join(folder, "report.pdf"));
  return async (name: string, more: Partial<OpenLocalNeeds> = {}) => {
    const done: string[] = [];
    const shell = {
      openPath: async (path: string) => (done.push(`open ${basename(path)}`) ? "" : "failed"),
      showItemInFolder: (path: string) => void done.push(`show ${basename(path)}`),
    };
    const message = await openLocalPath(join(folder, name), { shell, platform: "linux", ...more });
    return [message, ...done];
  };
}

const shown = (kind: string) => `Not opened: ${kind} files are shown in their folder instead.`;

test("documents are opened, and whatever would run is only shown", async (t) => {
  const open = await setUp(t);
  for (const [name, ...expected] of [
    ["plan.md", "", "open plan.md"],
    ["notes", "", "open notes"],
    ["Tool.app/Contents", "", "open Contents"],
    ["Setup.EXE", shown(".exe"), "show Setup.EXE"],
    [".bat", shown(".bat"), "show .bat"],
    ["a.exe. ", shown(".exe"), "show a.exe. "],
    ["report.pdf", shown(".app"), "show Tool.app"],
    ["script", shown("executable"), "show script"],
    ["gone.md", "Path not found."],
  ] as const) {
    assert.deepEqual(await open(name), expected);
  }
  // On Windows the execute permission does not count, so the same file is opened.
  assert.deepEqual(await open("script", { platform: "win32" }), ["", "open script"]);
});

test("a file that became a link after it was resolved is not opened", async (t) => {
  const open = await setUp(t);
  // This realpath returns the path as given, as if report.pdf had still been an ordinary file when
  // it was resolved.
  const stale = { ...fs, realpath: (async (path: string) => path) as typeof fs.realpath };
  assert.deepEqual(await open("report.pdf", { fs: stale }), [
    "Not opened: the file changed while it was being opened.",
  ]);
});

test("a file in a closed folder is not called missing", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const folder = await temporaryFolder(t, { "closed/plan.md": "" });
  // Without any permission on the folder, even its owner can't look up the file inside.
  await fs.chmod(join(folder, "closed"), 0);
  // The shell has no methods, since this case must end before either is needed.
  const needs = { shell: {} as OpenLocalNeeds["shell"], platform: process.platform };
  assert.match(
    await openLocalPath(join(folder, "closed/plan.md"), needs),
    /closed is closed to you/,
  );
});
