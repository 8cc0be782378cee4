import assert from "node:assert/strict";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import { credentials, startTestEngine } from "../../../../stand-ins/engine/src/fixture-engine.ts";
import { addedFoldersFile } from "../core/added-folders/engine-rules.ts";
import { markScheduled } from "../core/added-folders/record.ts";
import { runProjectServer } from "./testing/project-server.ts";

/** A member with a folder of reports, and an engine for their chats: in a project, and in none. */
async function start(t: TestContext) {
  const engine = await startTestEngine(t, () => ({}));
  const home = join(engine.root, "member");
  // `plan.md`, written below into the reports folder, is the one file that a search for "plan" can
  // find.
  const [noProject, reports] = [join(home, CHAT_FOLDER_NAME), join(home, "Documents", "Reports")];
  for (const folder of [noProject, reports]) await mkdir(folder, { recursive: true });
  await writeFile(join(reports, "plan.md"), "");
  // Both names are set because Node takes the home folder from HOME on Unix and from USERPROFILE
  // on Windows. This comes before the server starts, so that it finds the member's home here.
  process.env["HOME"] = process.env["USERPROFILE"] = home;
  const { config, ask } = await runProjectServer(t, {
    options: {
      workspaces: [noProject, engine.directory],
      opencodeBaseUrl: engine.url,
      opencodeUsername: credentials.username,
      opencodePassword: credentials.password,
    },
  });

  /** A new chat of the workspace, and a function that calls its routes. */
  async function chatIn(at: number) {
    // `at` is a position in the `workspaces` option above: 0 is the folder for chats without a
    // project, 1 the engine's own folder.
    const sessions = `/workspace/${config.workspaces[at]?.id}/sessions`;
    const created = await ask(`POST ${sessions}`, { body: { title: "Plan" } });
    const { id } = created.body["item"] as { id: string };
    return {
      id,
      // Only the first space is replaced, so "POST folders" becomes "POST
      // /workspace/<id>/sessions/<chat>/folders". The call is made as the window, and only the
      // body is handed back, for refusals too.
      ask: async (route: string, body?: object) =>
        (await ask(route.replace(" ", ` ${sessions}/${id}/`), { as: "window", body })).body,
      // Asks the engine itself, past the server, so a test sees what really reached the session. A
      // session without rules reads as an empty list.
      rules: async () =>
        (await engine.ask<{ permission?: object[] }>("GET", `/session/${id}`)).permission ?? [],
    };
  }
  const [chat, ofProject] = [await chatIn(0), await chatIn(1)];
  return { home, reports, chat, ofProject, file: addedFoldersFile(config) };
}

test("a folder picked through a link opens for the chat, and closes by the same name", async (t) => {
  const { home, reports, chat } = await start(t);
  const link = join(home, "link");
  // Windows alone looks at the "junction" type, which lets a folder be linked there without
  // special rights.
  await symlink(reports, link, "junction");
  // With `check` the server only says whether the folder could be added. The two reads that follow
  // show that nothing was recorded and nothing became searchable.
  const checked = await chat.ask("POST folders", { path: link, check: true });
  assert.deepEqual(checked, { ok: true, oneClick: true });
  assert.deepEqual(await chat.ask("GET folders"), { folders: [] });
  assert.deepEqual(await chat.ask("GET folders/files?query=plan"), { files: [] });

  const added = { folders: [reports] };
  // The spaces around the path are dropped, and the answer names the folder that the link leads
  // to, not the link.
  assert.deepEqual(await chat.ask("POST folders", { path: ` ${link} ` }), added);
  assert.deepEqual(await chat.ask("GET folders"), added);
  const files = [join(reports, "plan.md")];
  // A limit above the route's maximum of 200 is lowered, not refused.
  assert.deepEqual(await chat.ask("GET folders/files?query=plan&limit=500"), { files });

  const rules = await chat.rules();
  assert.ok(rules.length > 0);
  // The parent of an added folder isn't itself in the record, so removing it must neither drop the
  // child nor touch the engine's rules.
  assert.deepEqual(await chat.ask("DELETE folders", { path: dirname(reports) }), added);
  assert.deepEqual(await chat.rules(), rules, "a folder that the chat lacks changes nothing");
  assert.deepEqual(await chat.ask("DELETE folders", { path: link }), { folders: [] });
  // Removing a folder makes the engine's list longer: rules are added to close it, and the earlier
  // ones stay.
  assert.ok((await chat.rules()).length > rules.length);
});

test("a folder is refused with the reason, and a damaged record is left alone", async (t) => {
  const { home, reports, chat, ofProject, file } = await start(t);
  const path = reports;
  // The first chat belongs to a project, so even an existing folder is refused. The other two
  // cases show that a missing folder gets the same reason with and without `check`.
  for (const [{ ask }, body, reason] of [
    [ofProject, { path }, "not_a_chat_without_project"],
    [chat, { path: join(home, "none") }, "not_a_folder"],
    [chat, { path: join(home, "none"), check: true }, "not_a_folder"],
  ] as const) {
    const refused = { code: "added_folder_refused", details: { reason } };
    assert.partialDeepStrictEqual(await ask("POST folders", body), refused);
  }
  // A missing path, a blank one and a `check` that isn't a boolean share one message.
  for (const body of [{}, { path: " " }, { path, check: "yes" }]) {
    assert.equal((await chat.ask("POST folders", body))["message"], "path is required");
  }

  await chat.ask("POST folders", { path });
  await markScheduled(file, chat.id, true);
  // The folder was added just above, yet a chat marked as scheduled gets no files from the search.
  assert.deepEqual(await chat.ask("GET folders/files"), { files: [] });

  // A lone brace is not valid JSON. Both changes must stop at it, and the last assertion shows
  // that neither wrote a fresh record over it.
  await writeFile(file, "{");
  for (const method of ["POST", "DELETE"]) {
    const { details } = await chat.ask(`${method} folders`, { path });
    assert.deepEqual(details, { reason: "record_unreadable" });
  }
  assert.equal(await readFile(file, "utf8"), "{");
});
