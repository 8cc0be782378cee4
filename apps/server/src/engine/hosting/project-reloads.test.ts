import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { test } from "node:test";
import { setImmediate as settled } from "node:timers/promises";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { createReloadEventStore, emitToEveryProject } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { createProjectReloads } from "./project-reloads.ts";

const workspace = (id: string, workspaceType = "local") => ({
  id,
  name: id,
  path: `/${id}`,
  preset: "",
  workspaceType,
});
/**
 * The remote one has an engine with settings of its own, so no step expects a reload of it.
 */
const [here, other, far] = [workspace("here"), workspace("other"), workspace("far", "remote")];

test("a change reaches each project once, before its next work and never during work", async () => {
  const config = { workspaces: [here, other, far] } as ServerConfig;
  const reloadEvents = createReloadEventStore();
  const reloaded: string[] = [];
  const atWork = new Set<string>();
  let fails = false;
  let unannounced = "";
  const reloads = createProjectReloads({
    config,
    reloadEvents,
    // The id is noted before the throw, so failed tries show up too.
    async reload({ id }) {
      reloaded.push(id);
      if (fails) throw new Error("busy");
    },
    hasChatAtWork: async ({ id }) => atWork.has(id),
    readUnannounced: async () => unannounced,
    connectServers: async () => {},
  });
  // Emptying the list leaves the next check only what was reloaded since, including reloads asked
  // for outside this helper.
  const workIn = async (...projects: (typeof here)[]) => {
    for (const project of projects) await reloads.reloadBeforeWork(project);
    return reloaded.splice(0);
  };
  const change = () =>
    emitToEveryProject({ config, reloadEvents }, "mcp", { type: "mcp", action: "added" }, here);

  // A project that was never reloaded counts as having read everything up to the creation of the
  // reloads.
  assert.deepEqual(await workIn(here, other, far), []);
  change();
  // As the window asks, also when the engine has nothing new to read.
  for (let asked = 0; asked < 2; asked++) await reloads.reload(here);
  // The first of the two asks reloaded "here" and the second found it up to date. "other" follows
  // when its work begins, and its second turn adds nothing.
  assert.deepEqual(await workIn(here, other, far, other), ["here", "other"]);

  reloadEvents.markChanged();
  assert.deepEqual(await workIn(far), []);
  atWork.add("other");
  assert.equal(await reloads.reloadBeforeWork(other), true, "it works on with older settings");
  assert.deepEqual(await workIn(other), []);
  atWork.clear();
  // A failed reload doesn't record the change as read, so the next work tries again. The work
  // itself goes on, as the error is only logged.
  fails = true;
  assert.deepEqual(await workIn(other), ["other"]);
  fails = false;
  assert.deepEqual(await workIn(other, other), ["other"]);
  assert.equal(await reloads.reloadBeforeWork(other), false);

  // No event is sent here: the text differs from the one read before, and that alone raises the
  // number. It is raised once for both projects, so "other" is behind as well, and the failed try
  // for "here" is repeated.
  unannounced = "notes";
  fails = true;
  assert.deepEqual(await workIn(here), ["here"]);
  fails = false;
  assert.deepEqual(await workIn(here, other, here, other), ["here", "other"]);

  reloadEvents.markChanged();
  // Both messages wait in the project's queue: the first reloads, and the second then finds
  // nothing to read.
  const messages = [other, other].map(reloads.reloadBeforeWork);
  await Promise.all(messages);
  assert.deepEqual(reloaded.splice(0), ["other"]);

  change();
  await reloads.reloadEveryFolder(here);
  // One reload covers all folders, so "other" is marked as up to date without an entry of its own.
  assert.deepEqual(await workIn(here, other), ["here"]);
  fails = true;
  await assert.rejects(reloads.reloadEveryFolder(here));
  fails = false;
  // The first "here" is the failed try; neither project was marked, so both reload before their
  // work.
  assert.deepEqual(await workIn(here, other), ["here", "here", "other"]);

  atWork.add("other");
  // The change is marked before the chats are looked at, so although nothing is reloaded now, both
  // projects are behind.
  assert.equal(await reloads.reloadEveryFolder(here), false);
  await reloads.reload(other);
  assert.deepEqual(await workIn(here, other), ["here"]);
  atWork.clear();
  assert.deepEqual(await workIn(here, other), ["other"]);
});

test("a sign-in in another account at a connector reaches every project, a renewed token or a new try to connect needs no reload", async (t) => {
  const { folder, config } = await temporaryServer(t, { workspaces: [here, other] });
  process.env.OMBRELAY_MACHINE_ROOT = folder;
  const { mcpAuthFile } = serverRoots({ configPath: config.configPath }).files;
  await mkdir(dirname(mcpAuthFile), { recursive: true });
  const signIn = (id: string, text: string) => {
    // Of these, only the client's contents and the names of the fields count. From "1" to "2" just
    // the verifier and the token change, so the state stays the same; "bo" changes the client.
    const held = { client: { id }, verifier: text, tokens: { text } };
    return writeFile(mcpAuthFile, JSON.stringify({ crm: held }));
  };
  // Must come before the reloads are created, as they read the state to compare with right then.
  await signIn("ann", "1");
  const reloaded: string[] = [];
  const reloads = createProjectReloads({
    config,
    reloadEvents: createReloadEventStore(),
    reload: async ({ id }) => void reloaded.push(id),
    hasChatAtWork: async () => false,
    connectServers: async () => {},
  });
  const work = async () => {
    for (const project of [here, other]) await reloads.reloadBeforeWork(project);
    return reloaded.splice(0);
  };
  assert.deepEqual(await work(), []);
  await signIn("ann", "2");
  assert.deepEqual(await work(), []);
  await signIn("bo", "3");
  assert.deepEqual(await work(), ["here", "other"]);
});

test("a change that comes just before work begins is read first, so that its reload cuts nothing off", async () => {
  const reloadEvents = createReloadEventStore();
  // Reloads and connections stay pending until the test calls their resolvers, which lets it place
  // a change between two steps.
  const underWay: (() => void)[] = [];
  const connecting: (() => void)[] = [];
  const reloads = createProjectReloads({
    config: { workspaces: [here] } as ServerConfig,
    reloadEvents,
    reload: () => new Promise((resolve) => underWay.push(resolve)),
    hasChatAtWork: async () => false,
    readUnannounced: async () => "",
    connectServers: () => new Promise((resolve) => connecting.push(resolve)),
  });
  let isAtWork = false;
  reloadEvents.markChanged();
  const work = reloads.reloadBeforeWork(here).then(() => {
    isAtWork = true;
  });
  await settled();
  // The servers aren't connected until the reload has ended.
  assert.deepEqual([underWay.length, connecting.length], [1, 0]);
  underWay[0]?.();
  await settled();
  // Arrives while the servers connect, after the first reload was recorded. The number has then
  // moved on, so the loop goes round again.
  reloadEvents.markChanged();
  const asked = reloads.reload(here); // by a window that sees no chat at work
  connecting[0]?.();
  await settled();
  // The second reload belongs to the waiting message, which hasn't begun and so can't be cut off.
  assert.deepEqual([underWay.length, isAtWork], [2, false]);
  underWay[1]?.();
  await settled();
  connecting[1]?.();
  await Promise.all([work, asked]);
  // The window's request waited in the same queue and found the change already read, so there is
  // no third reload.
  assert.equal(underWay.length, 2);
});
