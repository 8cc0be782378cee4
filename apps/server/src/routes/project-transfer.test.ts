/*
 * Runs exports and imports against a real project server and checks both the answers and the files
 * on disk. Most tests go through importAll, which asks for a preview and sends its fingerprint
 * back with the same document, as a client has to. Others leave the fingerprint out, send an old
 * one or change a target in between, to see the import refused. Skills, commands and portable
 * files land in the server's own folders, so the tests look there and not in the project's folder.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { readRuntimeOpencodeConfig } from "../core/state/engine-record.ts";
import { runProjectServer } from "./testing/project-server.ts";

type Preview = {
  fingerprint: string;
  summary: object;
  changes: { action: string; label: string }[];
};

async function start(t: TestContext, settings = {}) {
  const server = await runProjectServer(t, settings);
  // Turns each change into one string, such as "create tidy", so that the order and the kind of
  // the changes are compared at once.
  const actionsIn = ({ changes }: Preview) =>
    changes.map(({ action, label }) => `${action} ${label}`);
  return {
    ...server,
    skills: join(server.folder, "content", "skills"),
    commands: join(server.folder, "content", "commands"),
    actionsIn,
    /** Imports what was previewed, and returns what it did. */
    async importAll(document: object) {
      // It asserts nothing itself, so a test can also use it for an import that should fail. An
      // answer without a preview gives an empty list.
      const { body: seen } = await server.write("POST import/preview", document);
      const answer = await server.write("POST import", {
        ...document,
        previewFingerprint: seen["fingerprint"],
      });
      const { preview } = answer.body as { preview?: Preview };
      return { ...answer, did: preview ? actionsIn(preview) : [] };
    },
  };
}

const put = async (path: string, text: string) => {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
};

const skillText = (name: string) => `---\nname: ${name}\ndescription: Helps\n---\nHelp.\n`;

test("a document is imported after a look at what it changes, and then changes nothing more", async (t) => {
  const { folder, site, read, write, left, skills, commands, actionsIn, importAll } =
    await start(t);
  // Holds one change of each kind, five in all. Some values are odd on purpose: the command's name
  // has a slash that is dropped, the file's content is a number that is written as "7", and
  // authorizedRoots must not be taken over.
  const document = {
    opencode: {
      mcp: {
        notes: { type: "remote", url: "https://notes.example/mcp" },
        tea: { type: "local", command: ["sh", "-c", "brew tea"] },
      },
    },
    ombrelay: { theme: "quiet", authorizedRoots: ["/"] },
    skills: [{ name: "review", content: "Read it.", description: "Reads" }],
    commands: [{ name: "/tidy", template: "Tidy up" }],
    files: [{ path: ".opencode/agents/critic.md", content: 7 }],
  };
  const preview = (await write("POST import/preview", document)).body as Preview;
  const others = ["Ombrelay config", "review", "tidy", ".opencode/agents/critic.md"];
  // The label shows what a connector would call or run. An argument with spaces is quoted, so that
  // "brew tea" can be told from two arguments.
  const servers = 'notes (https://notes.example/mcp); tea (sh -c "brew tea")';
  const created = [`OpenCode config; ${servers}`, ...others].map((label) => `create ${label}`);
  assert.deepEqual(actionsIn(preview), created);
  // The preview has written nothing yet, and its public form leaves out the digests and the
  // absolute paths.
  assert.ok(!existsSync(skills));
  assert.doesNotMatch(JSON.stringify(preview), /Digest|absolutePath/);

  // Without a fingerprint the import is refused, but it answers with the same preview, fingerprint
  // included. A client can go on from there.
  const unseen = await write("POST import", document);
  assert.deepEqual([unseen.status, unseen.body["preview"]], [409, preview]);
  assert.equal(unseen.body["code"], "workspace_import_preview_required");

  const imported = await importAll(document);
  assert.deepEqual([imported.status, imported.did], [200, created]);
  // The first entry is the summary of the latest audit record, and the rest are the reload
  // triggers since the last call.
  const [summary, ...triggers] = await left();
  assert.equal(summary, "Imported workspace config (add 5)");
  assert.partialDeepStrictEqual(triggers, [
    { type: "config", name: "runtime-opencode-config.json" },
    { type: "command", name: "tidy" },
    { type: "agent", name: "critic.md" },
  ]);
  const { opencode, ombrelay } = (await read("GET config")).body;
  assert.deepEqual(opencode, document.opencode);
  assert.deepEqual(ombrelay, { theme: "quiet" }, "what the app keeps once is no project's to set");
  assert.match(await readFile(join(skills, "review", "SKILL.md"), "utf8"), /Read it\./);
  assert.match(await readFile(join(commands, "tidy.md"), "utf8"), /Tidy up/);
  const agent = join(folder, "machine", "agent", "plugins", "agents", "critic.md");
  assert.equal(await readFile(agent, "utf8"), "7");
  // The portable file went to the machine's folder, though its path began with .opencode, so the
  // project's own folder stays empty.
  assert.deepEqual(await readdir(site), []);

  // No fingerprint is needed here, because an import that changes nothing has nothing to be looked
  // at.
  const again = await write("POST import", document);
  const unchanged = ["OpenCode config", ...others].map((label) => `unchanged ${label}`);
  assert.deepEqual([again.status, actionsIn(again.body["preview"] as Preview)], [200, unchanged]);
  // The summary is still that of the first import and no trigger has joined it, so the second one
  // left no trace.
  assert.deepEqual(await left(), [summary]);
});

test("a masked secret of an imported connector keeps the stored one, for the same server only", async (t) => {
  const { config, importAll } = await start(t);
  const url = "https://notes.example/mcp";
  const notes = { type: "remote", url, headers: { Authorization: "Bearer tulip" } };
  // A client that read the config sees this placeholder in place of the secret, and sends it back
  // when it changes another setting.
  const masked = { ...notes, headers: { Authorization: "<redacted>" } };
  await importAll({ opencode: { mcp: { notes } } });
  // The order matters. The first row turns the connector off and must keep "Bearer tulip". The
  // others are refused, for another address, a placeholder within the address and a name with
  // nothing stored, so the result of the first row has to outlast them.
  for (const [mcp, status] of [
    [{ notes: { ...masked, enabled: false } }, 200],
    [{ notes: { ...masked, url: "https://other.example/mcp" } }, 400],
    [{ notes: { ...notes, url: `${url}?token=<redacted>` } }, 400],
    [{ unknown: masked }, 400],
  ] as const) {
    assert.equal((await importAll({ opencode: { mcp } })).status, status, JSON.stringify(mcp));
    const stored = (await readRuntimeOpencodeConfig(config)).mcp;
    assert.deepEqual(stored, { notes: { ...notes, enabled: false } });
  }
});

test("an export holds the project's settings and the commands, and can be imported", async (t) => {
  const { id, read, write, commands, importAll } = await start(t);
  // The materialized part records chats that were already made from the blueprint. It belongs to
  // this project, so the export is expected to hold the sessions alone.
  const blueprint = { materialized: { sessions: { items: [] } }, sessions: [{ title: "Plan" }] };
  await write("PATCH config", { ombrelay: { blueprint } });
  await put(join(commands, "tidy.md"), "---\nagent: build\n---\nTidy up\n");
  // A missing, an empty and a padded mode mean the same. In a query "+" is a space, so the last
  // one is " exclude " and has to be trimmed. Case does count, as "Exclude" is refused below.
  for (const mode of ["", "?sensitive=", "?sensitive=+exclude+"]) {
    const { exportedAt, ...document } = (await read(`GET export${mode}`)).body;
    assert.equal(typeof exportedAt, "number");
    assert.deepEqual(document, {
      workspaceId: id,
      opencode: {},
      ombrelay: { blueprint: { sessions: blueprint.sessions } },
      skills: [],
      commands: [{ name: "tidy", template: "Tidy up" }],
    });
  }
  const refused = await read("GET export?sensitive=Exclude");
  assert.equal(refused.body["code"], "invalid_workspace_export_sensitive_mode");
  const { did } = await importAll((await read("GET export")).body);
  // The made chats are in no export, so the import takes them away.
  assert.deepEqual(did, ["unchanged OpenCode config", "update Ombrelay config", "update tidy"]);
  // Nor is the command's agent, which is the member's own setting.
  assert.match(await readFile(join(commands, "tidy.md"), "utf8"), /^agent: "?build"?$/m);
});

test("replacing removes the skills and commands that the document lacks, and no file elsewhere", async (t) => {
  // A skill or command is matched by the name in its header, not by its place. The folder my-notes
  // holds the skill "notes" and mine.md holds the command "tidy", so both are updated where they
  // are.
  const { folder, skills, commands, importAll } = await start(t);
  const elsewhere = join(folder, "elsewhere", "SKILL.md");
  await put(elsewhere, skillText("elsewhere"));
  await put(join(skills, "old", "SKILL.md"), skillText("old"));
  await put(join(skills, "my-notes", "SKILL.md"), skillText("notes"));
  // The link makes an outside folder look like a skill of this project. The type "junction" has an
  // effect on Windows only.
  await symlink(dirname(elsewhere), join(skills, "linked"), "junction");
  await put(join(commands, "old.md"), "Old");
  await put(join(commands, "mine.md"), "---\nname: tidy\n---\nTidy up");
  const { did } = await importAll({
    mode: { skills: "replace", commands: "replace" },
    skills: [{ name: "notes", content: skillText("notes").replace("Help.", "Write.") }],
    commands: [{ content: "---\nname: tidy\n---\nTidy more" }],
  });
  // A skill and a command keep their place, whatever it is called.
  assert.deepEqual(did, [
    "update notes",
    "delete linked",
    "delete old",
    "update tidy",
    "delete old",
  ]);
  // Removing the linked skill takes away the link alone, and the file that it led to is still
  // there.
  assert.deepEqual(await readdir(skills), ["my-notes"]);
  assert.deepEqual(await readdir(commands), ["mine.md"]);
  assert.ok(existsSync(elsewhere));
});

test("an import is refused when its targets changed after the look, or while it was asked for", async (t) => {
  const { ask, write, commands, importAll } = await start(t, {
    options: { approvalMode: "manual" },
  });
  const document = { commands: [{ name: "tidy", template: "Tidy up" }] };
  // Not awaited, because the import waits for the approval that is answered below. Awaiting it
  // here would hang the test.
  const importing = importAll(document);
  let waiting: { id: string; summary: string }[] = [];
  // The preview request comes first, so the approval may not be listed yet.
  while (waiting.length === 0) {
    waiting = (await ask("GET /approvals", { as: "host" })).body["items"] as typeof waiting;
  }
  assert.equal(waiting[0]?.summary, "Import workspace config (add 1)");
  // The file appears after the look and before the approval. What was approved as an addition
  // would now overwrite the member's text, so the refusal carries a new preview with "update
  // tidy".
  await put(join(commands, "tidy.md"), "Mine");
  await ask(`POST /approvals/${waiting[0]?.id}`, { as: "host", body: { reply: "allow" } });
  const late = await importing;
  const refusal = [409, "workspace_import_preview_stale", ["update tidy"]];
  assert.deepEqual([late.status, late.body["code"], late.did], refusal);

  // A wrong fingerprint is refused before an approval is asked for. Otherwise this call would wait
  // without end, as nothing answers it.
  const stale = await write("POST import", { ...document, previewFingerprint: "earlier" });
  assert.deepEqual([stale.status, stale.body["code"]], refusal.slice(0, 2));
  assert.equal(await readFile(join(commands, "tidy.md"), "utf8"), "Mine");
});

test("a document that can't be imported is refused with its fault", async (t) => {
  const { write } = await start(t);
  const file = (path: string) => ({ files: [{ path, content: "" }] });
  // Each document has one fault, and its code tells which check caught it. Paths are judged by
  // their parts, so "..", a trailing slash, an env file in capitals and node_modules are refused
  // even below an allowed folder.
  for (const [document, code] of [
    [{ opencode: { mcp: {}, provider: {} } }, "workspace_import_config_unsupported"],
    [{ skills: {} }, "invalid_workspace_import_payload"],
    [{ commands: [7] }, "invalid_workspace_import_payload"],
    [{ commands: [{ content: "---\na: [\n  b\n---\nTidy" }] }, "invalid_workspace_import_payload"],
    [{ skills: [{ name: "Two Words", content: "x" }] }, "invalid_skill_name"],
    [{ skills: [{ name: "empty" }] }, "invalid_skill_content"],
    [{ commands: [{ name: "../out", template: "x" }] }, "invalid_command_name"],
    [{ commands: [{ name: "empty", content: "---\nname: x\n---\n" }] }, "invalid_command_template"],
    [{ files: ["x"] }, "invalid_portable_file"],
    [file(".opencode/plugins/../../x"), "invalid_portable_file_path"],
    [file(".opencode/plugins/a/"), "invalid_portable_file_path"],
    [file(".opencode/plugins/.ENV.local"), "invalid_portable_file_path"],
    [file(".opencode/agents/node_modules/x"), "invalid_portable_file_path"],
    [file(".opencode/skills/x.md"), "invalid_portable_file_path"],
    [file(".opencode/tools/x.md"), "portable_file_unsupported"],
    [{ previewFingerprint: 7 }, "invalid_workspace_import_preview_fingerprint"],
  ] as const) {
    // The preview alone is enough, since the faults are found while it is built.
    const { status, body } = await write("POST import", document);
    assert.deepEqual([status, body["code"]], [400, code], JSON.stringify(document));
  }
  // These count as nothing to import, so the answer is 200 without a fingerprint. An empty
  // fingerprint counts as none, while the number 7 above is an error.
  for (const nothing of [{}, { skills: null, files: "x", opencode: {}, previewFingerprint: "" }]) {
    assert.equal((await write("POST import", nothing)).status, 200);
  }
});

test("a file can't be imported below another one, nor in a folder's place", async (t) => {
  const { folder, importAll } = await start(t);
  const plugins = join(folder, "machine/agent/plugins/plugins");
  await put(join(plugins, "file"), "mine");
  await put(join(plugins, "folder/x"), "mine");
  // The first two cases clash with what is on disk: a path below a file, and a file where a folder
  // is. The last two clash within one document, in either order, so comparing with the disk alone
  // would miss them.
  for (const names of [["file/x"], ["folder"], ["new", "new/x"], ["late/x", "late"]]) {
    const files = names.map((name) => ({ path: `.opencode/plugins/${name}`, content: "theirs" }));
    const { status, body } = await importAll({ files });
    assert.deepEqual([status, body["code"]], [400, "destination_taken"], names.join());
  }
  assert.equal(await readFile(join(plugins, "file"), "utf8"), "mine");
  assert.deepEqual(await readdir(join(plugins, "folder")), ["x"]);
});
