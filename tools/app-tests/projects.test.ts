// Projects and the runtime in the started app, after a run that left its files in a bad state.
import assert from "node:assert/strict";
import { appendFile, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import { startApp } from "./start-app.ts";

const app = await startApp();

test("a list with rubbish behind it, an unplugged project and no place for the log lose nothing", async () => {
  await app.invoke("runtimeBootstrap");
  // Taken before any damage, as the measure for the list after the restart.
  const before = await app.invoke("workspaceBootstrap");
  // The app is down while its files are damaged, so the next start is the first to meet them and
  // nothing running can write over them.
  await app.quit();
  // JSON.parse throws on text that follows a complete document, so reading this file plainly would
  // fail.
  await appendFile(join(app.userData, "ombrelay-workspaces.json"), '"rubbish"}]');
  await rename(app.project, `${app.project} unplugged`);
  await rm(join(app.userData, "logs"), { recursive: true });
  // With a file at this path, neither the folder nor a log inside it can be created.
  await writeFile(join(app.userData, "logs"), "a file where the folder belongs");
  await app.restart();

  // The project's folder has been renamed away, so the engine is expected to run in the first
  // workspace with another path.
  const other = before.workspaces.find(({ path }) => path !== app.project);
  assert.partialDeepStrictEqual(await app.invoke("runtimeBootstrap"), {
    ok: true,
    workspaceId: other?.id,
    engine: { running: true, projectDir: other?.path },
  });
  const after = await app.invoke("workspaceBootstrap");
  // The comparison is partial: new fields may appear, but whatever was listed before must still be
  // there, the unplugged project included.
  assert.partialDeepStrictEqual(after.workspaces, before.workspaces);
});

test("the window says why chats without a project are gone, and the next such chat brings them back", async () => {
  await app.button("New chat without a project").click();
  await app.ask("write tea to list.txt");
  await app.quit();
  const folder = join(app.home, CHAT_FOLDER_NAME);
  await rename(folder, `${folder} moved`);
  await app.restart();

  const section = app.page.getByRole("region", { name: "Chats without a project" });
  await section.getByText(`The folder ${folder} can't be reached.`).waitFor();
  await app.button("New chat without a project").click();
  await app.ask("write cake to list.txt");
  // This is the name of the first chat, not of the one just made about cake, so finding it shows
  // that the earlier chats are back.
  await section.getByRole("button", { name: "Write tea to list.txt", exact: true }).waitFor();
});

test("a remote workspace is discovered over the runtime's network", async () => {
  const { baseUrl, clientToken } = await app.serverInfo();
  const { projectDir } = await app.invoke("engineInfo");
  const input = { baseUrl: baseUrl ?? "", directory: projectDir };
  // The same address is tried without a token first. The 401 shows that the server was reached and
  // that the token makes the difference.
  await assert.rejects(app.invoke("workspaceCreateRemote", input), /discovery failed \(401/);
  const list = await app.invoke("workspaceCreateRemote", { ...input, ombrelayToken: clientToken });
  assert.match(list.selectedId, /^rem_ws_/);
  // Later tests share this app, so the remote workspace is taken out again.
  await app.invoke("workspaceForget", list.selectedId);
});

test("an archive's plugin is written only after the member's yes", async () => {
  const input = { archivePath: join(app.home, "tools.zip"), targetDir: "~/imported" };
  await writeFile(input.archivePath, makeZip([{ name: ".opencode/plugins/a.js", data: "// a" }]));
  await assert.rejects(app.invoke("workspaceImportConfig", input), /Nothing was imported/);

  await app.control.holdDialogs();
  // Not awaited yet, because the import stays pending until its message boxes are dealt with.
  const imported = app.invoke("workspaceImportConfig", input);
  const asked = await app.control.nextShown("message-box");
  // The filter on the id keeps the first box from being returned a second time, so the answer
  // below goes to a different box.
  const askedAgain = await app.control.nextShown("message-box", ({ id }) => id !== asked.id);
  await app.control.answer(askedAgain.id, { button: "Import" });
  assert.equal((await imported).workspaces.at(-1)?.path, join(app.home, "imported"));
  // The plugin ends up below the app's own data, although the archive's target is the imported
  // folder.
  const plugin = join(app.userData, "agent", "plugins", "plugins", "a.js");
  assert.equal(await readFile(plugin, "utf8"), "// a");
});
