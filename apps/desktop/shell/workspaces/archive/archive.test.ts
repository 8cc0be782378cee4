/*
 * Tests exports and imports of workspace archives through the calls of a desktop made afresh for
 * each test. Exports are checked for what they leave out, imports for where the files land and
 * what a refusal leaves behind. Faulty archives come from makeZip, and a scripted message box
 * gives the member's answer. In the round trip the export's output is the import's input, so the
 * order of its steps matters.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readdir, readFile, stat, symlink, truncate } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { openRuntimeFile } from "@ombrelay/foundation/database/open-runtime-file";
import { APP_LOCALE_PREFERENCE_ID } from "@ombrelay/foundation/database/row-keys";
import {
  createRecordTables,
  RUNTIME_TABLE,
  upsertJsonRow,
} from "@ombrelay/foundation/database/tables";
import { makeZip, type TestEntry } from "@ombrelay/foundation/zip/testing/make-zip";
import { createDesktop, put } from "../testing/desktop.ts";
import { MAX_ARCHIVE_BYTES } from "./contents.ts";
import { listZipEntries, readZipEntryData } from "./read-zip.ts";

test("an export leaves out a file with a key, however the key is named", async (t) => {
  const { home, call } = await createDesktop(t);
  const { selectedId: workspaceId } = await call("workspaceCreate", { folderPath: "~/site" });
  // Keeps one file to pack once opencode.json is left out. It mentions an apiKey, but an agent's
  // file isn't searched for secrets, so it counts as the one included.
  await put(join(home, "site", ".opencode", "agents", "a.md"), 'Uses {"apiKey": "{env:KEY}"}');
  // Sixteen characters, the fewest that the export's own pattern for a bearer header matches.
  const key = "0123456789abcdef";
  for (const config of [
    { provider: { own: { options: { apiKey: key } } } },
    { mcp: { crm: { command: ["crm", "--api-key", key] } } },
    { mcp: { crm: { headers: { Authorization: `Bearer ${key}` } } } },
  ]) {
    await put(join(home, "site", "opencode.json"), config);
    const outputPath = join(home, "site.zip");
    const exported = await call("workspaceExportConfig", { workspaceId, outputPath });
    assert.deepEqual(exported, { outputPath, included: 1, excluded: ["opencode.json"] });
  }
});

test("an export leaves out secrets and links, and its import fills the app's own places", async (t) => {
  const { home, roots, call } = await createDesktop(t);
  const { selectedId: workspaceId } = await call("workspaceCreate", { folderPath: "~/site" });
  const outputPath = join(home, "out", "site.zip");
  const exportSite = () => call("workspaceExportConfig", { workspaceId, outputPath });
  await assert.rejects(exportSite(), { message: "No workspace config files found to export" });

  const config = join(home, "site", ".opencode");
  // To the export's pattern, "basic" followed by a word of 16 letters looks like a login header.
  // The skill is packed all the same, because only opencode.json and opencode.jsonc are searched.
  const skill = "Knows the basic responsibilities";
  await put(join(config, "skills", "grüße", "SKILL.md"), skill);
  await put(join(config, "certs", "server.PEM"), "a key");
  const key = `sk-${"k".repeat(24)}`;
  await put(join(home, "site", "opencode.json"), { mcp: { crm: { command: ["crm", key] } } });
  const record = { workspace: { name: "Garden", preset: "full" }, authorizedRoots: ["/"] };
  await put(join(config, "ombrelay.json"), record);
  await put(join(home, "private", "note.md"), "outside");
  // To the export's walk a link is neither a file nor a directory, so note.md is listed neither as
  // included nor as excluded. The junction type matters on Windows alone.
  await symlink(join(home, "private"), join(config, "commands"), "junction");
  const excluded = ["opencode.json", ".opencode/certs/server.PEM"];
  // The two are the skill and ombrelay.json. opencode.json is left out for its contents, the
  // certificate for its name, whose ending counts in capitals too.
  assert.deepEqual(await exportSite(), { outputPath, included: 2, excluded });
  if (process.platform !== "win32") assert.equal((await stat(outputPath)).mode & 0o777, 0o600);
  const zip = await readFile(outputPath);
  const manifest = JSON.parse(readZipEntryData(zip, listZipEntries(zip).at(-1)!).toString());
  assert.partialDeepStrictEqual(manifest, { version: 1, workspace: { name: "site" }, excluded });

  const targetDir = join(home, "copy");
  const list = await call("workspaceImportConfig", { archivePath: outputPath, targetDir });
  const entry = { id: list.selectedId, name: "Garden", preset: "full", path: targetDir };
  assert.partialDeepStrictEqual(list.workspaces[1], entry);
  assert.equal(await readFile(join(roots.member.skills, "grüße", "SKILL.md"), "utf8"), skill);
  // The skill went to the member's own folder and the record isn't kept here, so the project's
  // folder is made but stays empty.
  assert.deepEqual(await readdir(targetDir), []);
  const stored = await call("workspaceOmbrelayRead", { workspacePath: targetDir });
  assert.deepEqual(stored, { ...record, authorizedRoots: [targetDir] });

  const intoSite = call("workspaceImportConfig", { archivePath: outputPath, targetDir: "~/site" });
  await assert.rejects(intoSite, { message: "Target folder must be empty" });
});

const good = { name: ".opencode/commands/good.md", data: "Go" };
const withSecond = (entry: Partial<TestEntry>) =>
  makeZip([good, { name: ".opencode/skills/s.md", data: "second", ...entry }]);
/**
 * Latin-1 turns each byte into one character and back, so the binary parts survive. The new text
 * must be as long as the old, or the offsets and sizes in the ZIP would no longer hold.
 */
const replaced = (zip: Buffer, text: string, by: string) =>
  Buffer.from(zip.toString("latin1").replace(text, by), "latin1");

// A ZIP's end record takes at least 22 bytes, so cutting off 30 removes its start. A declared size
// of exactly 256 MiB would pass alone, but the two bytes of good.md take the sum over the limit.
// Where good.md comes first, its absence afterwards shows that a fault in the second entry also
// stops the first from being written.
for (const [what, zip, message] of [
  ["a way out", withSecond({ name: ".opencode/skills/..\\x" }), /unsafe path$/],
  ["a drive", withSecond({ name: "C:/x" }), /unsafe path$/],
  ["a file without a place", withSecond({ name: "opencode.json" }), /from: opencode\.json$/],
  ["only a secret", makeZip([{ name: ".opencode/.env" }]), /missing \.opencode config$/],
  ["its end cut off", withSecond({}).subarray(0, -30), /^Failed to find ZIP central directory/],
  ["a changed byte", replaced(withSecond({}), "second", "sec0nd"), /damaged: .*s\.md/],
  ["more data than it declares", withSecond({ method: 8, size: 2 }), /damaged: .*s\.md/],
  ["too much data", withSecond({ method: 8, size: MAX_ARCHIVE_BYTES }), /at most 256 MiB/],
  ["another compression", withSecond({ method: 12 }), /^Unsupported ZIP compression method 12/],
] as const) {
  test(`an archive with ${what} is refused, and nothing of it is written`, async (t) => {
    const { home, call } = await createDesktop(t);
    const archivePath = join(home, "a.zip");
    await put(archivePath, zip);
    const imported = call("workspaceImportConfig", { archivePath, targetDir: "~/new" });
    await assert.rejects(imported, { message });
    // Not even the target folder may exist, since it is made after the whole archive has been
    // read.
    assert.deepEqual(await readdir(home), ["a.zip"]);
  });
}

test("a file that is too large is neither packed nor read as an archive", async (t) => {
  const { home, call } = await createDesktop(t);
  const { selectedId: workspaceId } = await call("workspaceCreate", { folderPath: "~/site" });
  const archivePath = join(home, "site", "opencode.json");
  await put(archivePath, "");
  // Grows the empty file to one byte over the limit. Export and import both compare the size from
  // stat before they read the file.
  await truncate(archivePath, MAX_ARCHIVE_BYTES + 1);
  const outputPath = join(home, "a.zip");
  await assert.rejects(call("workspaceExportConfig", { workspaceId, outputPath }), /256 MiB/);
  await assert.rejects(call("workspaceImportConfig", { archivePath, targetDir: "~/x" }), /256 MiB/);
});

test("the member's own files are replaced only when they, who are shown their names, agree", async (t) => {
  let answer = "Cancel";
  const details: string[] = [];
  const { home, roots, call } = await createDesktop(t, {
    async showMessageBox({ detail = "", buttons = [] }) {
      details.push(detail);
      return { response: buttons.indexOf(answer) };
    },
  });
  const [tidy, own] = [
    join(roots.member.commands, "tidy.md"),
    join(roots.member.commands, "good.md"),
  ];
  // The same bytes as in the archive, so this file doesn't count as replaced and mustn't be named
  // in the question.
  await put(tidy, "Same");
  await put(own, "Mine");
  const input = { archivePath: join(home, "a.zip"), targetDir: "~/new" };
  await put(
    input.archivePath,
    makeZip([good, { name: ".opencode/commands/tidy.md", data: "Same" }]),
  );
  await assert.rejects(call("workspaceImportConfig", input), /would have replaced files/);
  assert.equal(await readFile(own, "utf8"), "Mine");

  answer = "Import";
  await call("workspaceImportConfig", input);
  assert.equal(await readFile(own, "utf8"), "Go");
  // The blank line before the name and the end right after it show that good.md is named alone.
  for (const detail of details) assert.match(detail, /\n\n\.opencode\/commands\/good\.md$/);
  assert.equal(details.length, 2);
});

test("plugins are imported only when the member, who is asked in the app's language, agrees", async (t) => {
  let answer = "Cancel";
  const { home, roots, call } = await createDesktop(t, {
    async showMessageBox({ detail = "", buttons = [], defaultId = 0 }) {
      assert.match(detail, /plugins\/run\.js$/);
      assert.equal(defaultId, 0);
      return { response: buttons.indexOf(answer) };
    },
  });
  const input = { archivePath: join(home, "a.zip"), targetDir: "~/new" };
  const plugin = { name: ".opencode/plugins/run.js", data: "code", method: 8 };
  await put(input.archivePath, makeZip([good, plugin, { name: "README.md" }]));
  await assert.rejects(call("workspaceImportConfig", input), /Nothing was imported/);
  assert.equal(existsSync(roots.userData), false);

  const database = await openRuntimeFile(roots.server.runtimeDb);
  createRecordTables(database);
  const language = [APP_LOCALE_PREFERENCE_ID, '{"locale":"sv"}', 0];
  database.prepare(upsertJsonRow(RUNTIME_TABLE)).run(...language);
  database.close();
  // Only the Swedish dialog has a button with this label. In another language indexOf would give
  // -1, which isn't the import button, and the import would be refused.
  answer = "Importera";
  const { workspaces } = await call("workspaceImportConfig", input);
  // The archive has no ombrelay.json, so the name comes from the target folder and the preset is
  // the default.
  assert.partialDeepStrictEqual(workspaces, [{ name: "new", preset: "starter" }]);
  assert.equal(await readFile(join(roots.agent.plugins, "plugins", "run.js"), "utf8"), "code");
});
