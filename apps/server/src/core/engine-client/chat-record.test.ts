import assert from "node:assert/strict";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createEngine } from "../../../../../stand-ins/engine/src/engine.ts";
import {
  createTestClient,
  createTestPlace,
  credentials,
} from "../../../../../stand-ins/engine/src/fixture-engine.ts";
import { createDatabase } from "../../../../../stand-ins/engine/src/store/database.ts";
import { createSessionStore } from "../../../../../stand-ins/engine/src/store/sessions.ts";
import { runServer } from "../../testing/running-server.ts";
import { createChatRecord } from "./chat-record.ts";

type Chat = { id: string; title: string };
/**
 * With `isKilled`, the record gets no chance to read changed lists before the engine ends. `chats`
 * says what the next engine finds in place of the database.
 */
type Restart = { isKilled?: boolean; chats?: "kept" | "another engine's" | "gone" };

/** A server with three projects, whose engine ends and starts as the test says. */
async function start(t: TestContext) {
  const {
    root,
    directory: home,
    environment,
  } = await createTestPlace(t, () => ({ text: "Done." }));
  const folders = ["one", "two", "three"].map((name) => join(root, name));
  for (const folder of folders) await mkdir(folder);
  const database = join(root, "data", "opencode", "opencode.db");
  const options = { environment, workingFolder: home, credentials };
  let engine = createEngine(options);
  const url = await engine.listen(0, "127.0.0.1");
  const { username: opencodeUsername, password: opencodePassword } = credentials;
  const { config, ask } = await runServer(t, {
    artifactsPort: {},
    options: { workspaces: folders, opencodeBaseUrl: url, opencodeUsername, opencodePassword },
  });
  t.after(() => engine.stop());
  const other = join(root, "data", "other.db");
  let record = createChatRecord(config, database);
  await record.begin();
  config.engineInstances.begin(url, home);

  return {
    config,
    /** Asks the engine about a project without the server's knowledge. */
    direct: (project: number) => createTestClient(url, folders[project]!).ask,
    // Only the first space is replaced, so "GET /sessions" becomes "GET /workspace/<id>/sessions".
    call: (project: number, route: string, body?: object) => {
      const path = route.replace(" ", ` /workspace/${config.workspaces[project]?.id}`);
      return ask(path, { as: "window", body });
    },
    // Listing through the engine gives a project an instance, so false after a listing shows that
    // the record answered.
    hasInstance: (project: number) => config.engineInstances.has(config.workspaces[project]!),
    /**
     * Ends the engine, in an orderly way or not, and starts the next one, as on another computer to which
     * the app's folders were copied.
     */
    async restart({ isKilled = false, chats = "kept" }: Restart = {}) {
      // This asks the engine for lists, so it must come before the stop. A killed run skips it,
      // and projects marked as changed stay marked for the next start.
      if (!isKilled) await record.readChanged();
      await engine.stop();
      if (!isKilled) record.end();
      await copyFile(database, other);
      await rm(database);
      if (chats !== "gone") await copyFile(other, database);
      if (chats === "another engine's") {
        const opened = createDatabase(database);
        createSessionStore(opened).create({ directory: folders[0]!, title: "From outside" });
        opened.close();
      }
      // `begin` passes on the file's name and whether it exists. For "another engine's" the name
      // changes from opencode.db to other.db; for "gone" there is no file at this moment.
      record = createChatRecord(config, chats === "another engine's" ? other : database);
      await record.begin();
      engine = createEngine(options);
      // The server keeps the address it was given at the start, so the next engine has to listen
      // on the same port.
      await engine.listen(Number(new URL(url).port), "127.0.0.1");
      config.engineInstances.begin(url, home);
    },
  };
}

/** Numbers below the given one that are the same in each run. */
function createDice(seed: number) {
  // The state stays below 2 ** 31, so a roll lies between 0 and `below` - 1. Seed 1 gives the
  // state 1103527590, about 0.514 of the range, and so roll(6) returns 3.
  let state = seed;
  return (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * below);
  };
}

/**
 * These hold what a search can get wrong: letter case, accents, the wildcards of SQL's LIKE,
 * quotes, a backslash, a line separator and a character of two UTF-16 units.
 */
const WORDS = [
  "Tea",
  "tea",
  "ÉTÉ",
  "été",
  "İzmir",
  "50%",
  "a_b",
  'a "b"',
  "\\",
  "\u2028",
  "😀",
  "x",
];

test("a chat is found in any letter case, with or without its accents", async (t) => {
  const { direct, call, restart } = await start(t);
  // The second title spells its first letter as U and a combining mark, while the search below
  // uses another letter case.
  for (const title of ["İzmir", "U\u0308bersicht", "Straße", "Other"]) {
    await direct(0)("POST", "/session", { title });
  }
  const found = async (search: string) => {
    const { body } = await call(0, `GET /sessions?limit=2&search=${encodeURIComponent(search)}`);
    return (body["items"] as Chat[]).map(({ title }) => title);
  };
  for (const isRecorded of [false, true]) {
    // The first round begins with the engine's own list, as nothing is recorded yet. After the
    // restart the same searches can be answered from the record.
    if (isRecorded) await restart();
    assert.deepEqual(await found("izmir"), ["İzmir"]);
    assert.deepEqual(await found("ÜBER"), ["U\u0308bersicht"]);
    assert.deepEqual(await found("STRASSE"), ["Straße"]);
  }
});

test("a project that the engine doesn't serve lists and searches its chats as one that it serves", async (t) => {
  const { direct, call, restart, hasInstance } = await start(t);
  const roll = createDice(7);
  const word = () => WORDS[roll(WORDS.length)]!;
  const engine = direct(0);
  const ids: string[] = [];
  for (let made = 0; made < 80; made += 1) {
    // About one chat in four is a child of an earlier one. For the first chat `ids` is empty, so
    // the lookup gives undefined and the chat has no parent.
    const parentID = roll(4) === 0 ? ids[roll(ids.length)] : undefined;
    const chat = { title: `${word()} ${word()}`, parentID };
    ids.push((await engine<Chat>("POST", "/session", chat)).id);
    // Drawn even when it goes unused, so the later rolls don't depend on whether a chat is
    // changed.
    const body = roll(2) ? { title: word() } : { time: { archived: made } };
    if (roll(3) === 0) await engine("PATCH", `/session/${ids[roll(ids.length)]}`, body);
  }
  const queries = Array.from({ length: 150 }, () => {
    const query = new URLSearchParams();
    if (roll(2)) query.set("roots", `${roll(2) === 0}`);
    // A slice of the emoji leaves half a surrogate pair, which URLSearchParams turns into the
    // replacement character.
    if (roll(2)) query.set("search", roll(2) ? word() : word().slice(0, 1));
    // There are 80 chats, so a start from 80 to 89 lies beyond the end and must give an empty list
    // both times.
    if (roll(2)) query.set("start", `${roll(90)}`);
    if (roll(2)) query.set("limit", `${1 + roll(90)}`);
    return query;
  });
  const answers = () =>
    Promise.all(queries.map(async (query) => (await call(0, `GET /sessions?${query}`)).body));
  const asked = await answers();
  await restart();
  // The instance is looked up after all 150 queries, so a single one that reached the engine would
  // show.
  assert.deepEqual([await answers(), hasInstance(0)], [asked, false]);
});

for (const seed of [1, 2, 3]) {
  test(`whatever happens to the chats, each start lists those that the engine has: seed ${seed}`, async (t) => {
    const { config, direct, call, restart, hasInstance } = await start(t);
    const roll = createDice(seed);
    const projects = [0, 1, 2];
    // The high limit keeps the engine from choosing one of its own, which could cut the list that
    // the others are compared with.
    const chatsOf = (project: number) => direct(project)<Chat[]>("GET", "/session?limit=999");
    const listed = async (project: number) => (await call(project, "GET /sessions")).body["items"];

    const happenings = [
      listed,
      (project: number) => call(project, "POST /opencode/session", { title: "New" }),
      async (project: number) => {
        const [chat] = await chatsOf(project);
        const title = `Name ${roll(1_000)}`;
        if (chat) await call(project, `PATCH /opencode/session/${chat.id}`, { title });
      },
      async (project: number) => {
        const chat = (await chatsOf(project)).at(-1);
        if (chat) await call(project, `DELETE /sessions/${chat.id}`);
      },
      async (project: number) => {
        const [chat] = await chatsOf(project);
        // A move changes the lists of two projects at once; from project 2 it goes to project 0.
        const destinationWorkspaceId = config.workspaces[(project + 1) % 3]!.id;
        if (chat) await call(project, `POST /sessions/${chat.id}/move`, { destinationWorkspaceId });
      },
    ];
    // Each project has to be read once before the first restart. One that was never listed would
    // have no record, and listing it afterwards would need an instance.
    for (const project of projects) await listed(project);
    for (let run = 0; run < 15; run += 1) {
      for (let left = roll(6); left > 0; left -= 1) {
        await happenings[roll(happenings.length)]!(roll(3));
      }
      const isKilled = roll(3) === 0;
      await restart({ isKilled });
      for (const project of projects) {
        assert.deepEqual(await listed(project), await chatsOf(project), `run ${run}`);
        // After a kill, a project that was marked as changed has to ask the engine, so only an
        // orderly restart promises that there is no instance.
        if (!isKilled) assert.equal(hasInstance(project), false, `run ${run}`);
      }
    }
  });
}

/** Of the first project's chats, as the window lists them. */
const titlesOf = async ({ call }: Pick<Awaited<ReturnType<typeof start>>, "call">) =>
  ((await call(0, "GET /sessions")).body["items"] as Chat[]).map(({ title }) => title);

test("each start lists the chats of the engine that runs, and none once they were moved away", async (t) => {
  const server = await start(t);
  await server.call(0, "POST /opencode/session", { title: "Tea" });
  // The rounds build on each other: "gone" leaves the engine without "Tea", so the last round
  // finds only the chat that was added from outside.
  for (const [chats, titles] of [
    ["kept", ["Tea"]],
    ["gone", []],
    ["another engine's", ["From outside"]],
  ] as const) {
    await server.restart({ chats });
    assert.deepEqual(await titlesOf(server), titles);
  }
});

test("after a crash, projects in which nothing was changed stay without an instance", async (t) => {
  const { call, restart, hasInstance } = await start(t);
  await call(0, "GET /sessions");
  await restart();
  // This path names no chat, so only project 1 is marked. Project 0 was recorded by the restart
  // before and keeps its list through the kill.
  await call(1, "POST /opencode/session", { title: "New" });
  await restart({ isKilled: true });
  await call(0, "GET /sessions");
  assert.equal(hasInstance(0), false);
});

test("a chat that is changed by way of another project is listed as it is", async (t) => {
  const server = await start(t);
  const { direct, call, restart } = server;
  const create = (title: string) => direct(0)<Chat>("POST", "/session", { title });
  const [kept, deleted] = [await create("Tea"), await create("Cake")];
  await titlesOf(server);
  await restart();
  assert.deepEqual(await titlesOf(server), ["Cake", "Tea"]);
  // The request names project 1, but the chat belongs to project 0. The record takes the id from
  // the path and marks the chat's own folder too; otherwise the old title would still be listed.
  await call(1, `PATCH /opencode/session/${kept.id}`, { title: "Coffee" });
  await call(1, `DELETE /sessions/${deleted.id}`);
  assert.deepEqual(await titlesOf(server), ["Coffee"]);
});

test("another computer's project at the same path lends a project none of its chats", async (t) => {
  const { config, call, direct, restart } = await start(t);
  const { root, environment } = await createTestPlace(t, () => ({ text: "Done." }));
  const other = createEngine({ environment, workingFolder: root, credentials });
  t.after(() => other.stop());
  const baseUrl = await other.listen(0, "127.0.0.1");
  const { path } = config.workspaces[0]!;
  const { username: opencodeUsername, password: opencodePassword } = credentials;
  config.workspaces.push({
    ...{ id: "ws_other", name: "Other", preset: "", workspaceType: "remote", path: "" },
    ...{ directory: path, baseUrl, opencodeUsername, opencodePassword },
  });
  await direct(0)("POST", "/session", { title: "Here" });
  await createTestClient(baseUrl, path).ask("POST", "/session", { title: "There" });

  const titles = async (project: number) => {
    const { body } = await call(project, "GET /sessions");
    return (body["items"] as Chat[]).map(({ title }) => title);
  };
  // Index 3 is the remote project added above. If its chats were recorded under the shared path,
  // project 0 would list "There" after the restart.
  assert.deepEqual(await titles(3), ["There"]);
  await restart();
  assert.deepEqual(await titles(0), ["Here"]);
});
