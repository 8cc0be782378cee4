/*
 * Writes audit entries to real files in a temporary folder and reads them back, then checks the
 * reader of a file's last lines by itself. The tests share the folder and depend on their order:
 * the first one creates the "site" folder that the second lists and the last ones write into.
 */
import assert from "node:assert/strict";
import { appendFile, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import {
  auditLogPath,
  readAuditEntries,
  readLastAudit,
  readTailLines,
  recordAudit,
} from "./audit-log.ts";

let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "audit-log-"));
  // The log's path is worked out on each call, so a root set here, after the import, still counts.
  process.env["OMBRELAY_MACHINE_ROOT"] = folder;
});
after(() => rm(folder, { recursive: true }));

const entryOf = (workspaceId: string, summary: string) => ({
  id: summary,
  workspaceId,
  actor: { type: "remote" } as const,
  action: "plugins.add",
  target: "workspace",
  summary,
  timestamp: 1,
});

test("a workspace's changes are read newest first, from its folder's older log until it has its own", async () => {
  const workspace = { id: "ws_1", path: join(folder, "site"), workspaceType: "local" };
  const summaries = async () => (await readAuditEntries(workspace)).map(({ summary }) => summary);
  assert.deepEqual(await summaries(), []);
  // A blank id trims to nothing, which sends the entry to the older log in the project's folder.
  await recordAudit(workspace.path, entryOf(" ", "older"));
  assert.deepEqual(await summaries(), ["older"]);
  // A remote workspace's folder names a place on another computer, whatever lies there on this one.
  assert.deepEqual(await readAuditEntries({ ...workspace, workspaceType: "remote" }), []);

  // This creates the workspace's own log, and from then on "older" is no longer read.
  await recordAudit(workspace.path, entryOf("ws_1", "first"));
  await recordAudit(workspace.path, entryOf("ws_1", "second"));
  assert.deepEqual(await summaries(), ["second", "first"]);
  assert.equal((await readLastAudit(workspace))?.summary, "second");
  // The limit is raised to 1, since slice(-0) would return every line read instead of none.
  assert.equal((await readAuditEntries(workspace, 0)).length, 1);

  // Imitates a write that was cut off. The half line counts as the last one, so readLastAudit,
  // which reads a single line, finds no entry. The next recordAudit sees no newline at the end and
  // adds one first, which keeps "third" whole.
  await appendFile(auditLogPath("ws_1"), '{"id": "half');
  assert.deepEqual(await summaries(), ["second", "first"]);
  assert.equal(await readLastAudit(workspace), undefined);
  await recordAudit(workspace.path, entryOf("ws_1", "third"));
  assert.deepEqual(await summaries(), ["third", "second", "first"]);
});

test("an id that a remote server made up writes no file elsewhere", async () => {
  const id = "rem_../../../escaped";
  await recordAudit("", entryOf(id, "kept"));
  assert.deepEqual(await readdir(folder), ["server", "site"]);
  const workspace = { id, path: "", workspaceType: "remote" };
  assert.equal((await readLastAudit(workspace))?.summary, "kept");
});

for (const { kind, text, count, lines } of [
  { kind: "a last line without an end", text: "a\nb\nc", count: 2, lines: ["b", "c"] },
  {
    kind: "lines longer than a chunk",
    text: `x\n${"äö€".repeat(9)}\nc\n`,
    count: 2,
    lines: ["äö€".repeat(9), "c"],
  },
  { kind: "empty lines", text: "a\n\nb\n\n", count: 5, lines: ["a", "b"] },
  { kind: "nothing", text: "", count: 5, lines: [] },
]) {
  test(`the end of a file is found by chunks of any size: ${kind}`, async () => {
    const path = join(folder, "site", "tail.txt");
    await writeFile(path, text);
    // Sizes of 1 to 11 bytes also put chunk borders inside "ä" (2 bytes) and "€" (3 bytes), which
    // would garble text decoded chunk by chunk.
    for (let chunkBytes = 1; chunkBytes < 12; chunkBytes += 1) {
      assert.deepEqual(await readTailLines(path, count, { chunkBytes }), lines);
    }
  });
}
