/*
 * Takes one app through a late move of its data out of older folders, then through three ways of
 * resetting it. The first test closes the app, puts its engine and server folders back where an
 * older installation had them, and starts it again, so the move has real chats to bring over. Each
 * reset test lays down a skill and a canary, resets, and runs the same check of what is gone and
 * what stays. The tests share the app and its project, so they run in order.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { copyFile, mkdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { waitFor } from "desktop-stand-in";
import { put, readJson, select } from "../../apps/desktop/shell/move/testing/older-installation.ts";
import { startApp } from "./start-app.ts";

const app = await startApp();
const roots = resolveRoots({
  platform: process.platform,
  env: {},
  home: app.home,
  userData: app.userData,
});
const skill = join(roots.content.skills, "tea", "SKILL.md");
const SKILL = "---\nname: tea\ndescription: Tea\n---\nBrew.";
/**
 * Lies among the app's own data, so a reset must delete it, while the skill lies in the member's
 * content and must stay.
 */
const canary = join(roots.userData, "canary");

async function openAppData() {
  await app.button("Settings").click();
  await app.page.getByText("App data").first().click();
}

test("after a late move an older installation's chat is listed and goes on, and its change can be undone", async () => {
  await app.newChat();
  await app.ask("write tea to list.txt");
  await app.quit();
  const { old } = roots;
  for (const [from, to] of [
    [roots.engine.data, old.engine.data],
    [roots.server.dir, old.server.dir],
  ] as const) {
    // A rename fails when the parent folder of its target doesn't exist.
    await mkdir(dirname(to), { recursive: true });
    await rename(from, to);
  }
  await rm(roots.owner.markFile, { force: true });
  // An earlier start couldn't move the chats, and the server recorded that the project has none.
  await mkdir(roots.server.dir);
  // Both places now hold a server database, and the newer one lists no chats. The move has to cope
  // with that instead of taking the list as true.
  await copyFile(old.server.runtimeDb, roots.server.runtimeDb);
  select(roots.server.runtimeDb, "DELETE FROM listed_chats");
  put(join(old.member.skills, "tea", "SKILL.md"), SKILL);

  await app.restart({ env: { OMBRELAY_MOVE_OPT_IN: "1" } });
  await app.page.getByText("wrote list.txt").first().waitFor();
  await app.button("Write tea to list.txt").waitFor();
  assert.match(await app.ask("write milk to other.txt"), /wrote other\.txt/);
  assert.ok(existsSync(skill));

  const [chat] = select(roots.engine.db, "SELECT id FROM session");
  // In order of position, the first row is the message that had list.txt written, so reverting to
  // it takes that file away.
  const [messageID] = select(roots.engine.db, "SELECT id FROM message ORDER BY position");
  const { id } = readJson(roots.server.configFile).workspaces.find(
    ({ path }: { path: string }) => path === app.project,
  );
  const undo = () =>
    app.server(`POST /workspace/${id}/opencode/session/${chat}/revert`, { messageID });
  const state = await readFile(roots.owner.chatsFile, "utf8");
  // Marks the chats' move as failed for one request, to see undo refused. The true state is put
  // back before the undo that has to work.
  await writeFile(roots.owner.chatsFile, state.replace('"done"', '"failed"'));
  assert.match(JSON.stringify(await undo().catch(String)), /Undo is off/);
  await writeFile(roots.owner.chatsFile, state);
  await undo();
  assert.equal(existsSync(join(app.project, "list.txt")), false);
  assert.ok(existsSync(join(app.project, "plan.md")));

  await openAppData();
  await app.button("Run the move again").click();
  await app.page.getByText("The move is complete.").waitFor();
  await waitFor("the move's telemetry record", () =>
    app.cloud.telemetry.spans.some(({ name }) => name === "brivane.desktop.move"),
  );
});

/** What a Reset deletes, and what it keeps. */
async function layCanary(lay: () => unknown = () => put(canary)) {
  put(skill, SKILL);
  await rm(canary, { force: true });
  await lay();
}

async function assertStartedAsNew() {
  assert.equal(await app.invoke("__ranHereBefore"), false);
  await waitFor("the boot", () => existsSync(roots.owner.markFile));
  assert.equal(readJson(roots.owner.markFile).move, null);
  const paths = [roots.desktop.authFile, canary, skill, join(app.project, "plan.md")];
  // The canary may be a link to the project. As existsSync follows links and the project is still
  // there, false means that the link itself is gone.
  assert.deepEqual(paths.map(existsSync), [false, false, true, true]);
  assert.doesNotMatch(app.page.url(), /settings|ses_/);
}

test("Reset from the window starts the app as new, with Your content and the projects whole", async () => {
  // A deletion that followed this link would empty the project, and the check for plan.md would
  // fail.
  await layCanary(() => symlink(app.project, canary));
  await openAppData();
  await app.button("Reset…").click();
  await app.page.getByRole("dialog").getByText(roots.userData).waitFor();
  await app.button("Reset and restart").click();
  await app.relaunched();
  await assertStartedAsNew();
});

test("so does a second start with --reset", async () => {
  await layCanary();
  await app.secondStart("--reset");
  await app.relaunched();
  await assertStartedAsNew();
});

test("and --reset on the closed app", async () => {
  await layCanary();
  // The flag comes with the start itself, so there is no running app to relaunch and wait for.
  await app.restart({ appArgs: ["--reset"] });
  await assertStartedAsNew();
});
