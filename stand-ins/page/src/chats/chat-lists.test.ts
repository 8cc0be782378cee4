/*
 * Reads thousands of made-up chats through `createChatLists`, with an in-memory array per project
 * in place of the server. The first tests change that array between reads and compare the finished
 * list with what is left in it; the last one searches two projects.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Chat } from "../clients/engine-types.ts";
import type { Server } from "../clients/server.ts";
import { createChatLists } from "./chat-lists.ts";
import type { Projects } from "./projects.ts";

type Listed = Chat & { isRun?: boolean };

/** The newest of `count` chats comes first. Of every ten, the first `runsInTen` were made by runs. */
const makeChats = (count: number, runsInTen = 0): Listed[] =>
  Array.from({ length: count }, (_, at) => ({
    id: `chat-${at}`,
    title: `Plan ${at} for spring`,
    directory: "/garden",
    time: { updated: count - at },
    isRun: at % 10 < runsInTen,
  }));

/** Lists like the local server, which fills up a full page with the chats of runs. */
function listsOf(stored: Record<string, Listed[]>) {
  function answer(projectId: string, route: string) {
    const { searchParams } = new URL(route.slice("GET ".length), "http://server");
    const [start, limit] = ["start", "limit"].map((name) => Number(searchParams.get(name)));
    const wanted = searchParams.get("search") ?? "";
    const found = (stored[projectId] ?? []).filter(({ title }) => title?.includes(wanted));
    // It looks at twice the limit but pages still advance by one limit, so they overlap. With nine
    // runs in ten and a limit of 200, 400 chats hold 40 own ones, and 160 runs fill the page.
    const asked = found.slice(start, start! + 2 * limit!);
    const [own, runs] = [false, true].map((isRun) => asked.filter((one) => !!one.isRun === isRun));
    const items = [...own!, ...(asked.length < 2 * limit! ? [] : runs!)].slice(0, limit);
    return { items, runsAtEnd: Math.max(0, items.length - own!.length) };
  }
  const server = {
    askIn: async (projectId: string, route: string) => answer(projectId, route),
  } as object as Server;
  const projects = {
    reachable: () => Object.keys(stored).map((id) => ({ id, name: id, path: `/${id}` })),
  } as object as Projects;
  return createChatLists({ server, projects });
}

for (const { what, chats, own } of [
  { what: "chats", chats: makeChats(1000), own: 1000 },
  { what: "chats that nearly all are of scheduled runs", chats: makeChats(5000, 9), own: 500 },
]) {
  test(`a list of ${chats.length} ${what} reaches its end, also when some are deleted on the way`, async () => {
    const stored = { garden: [...chats] };
    const lists = listsOf(stored);
    await lists.readNewest("garden");
    await lists.readOlder("garden");
    // Chat 259 was already read and is no run's in either row, as 259 % 10 is 9. Chat 400 now
    // moves to position 399, so reading on from 400 would skip it.
    const [deleted] = stored.garden.splice(259, 1);
    await lists.applyEvent({ type: "session.deleted", properties: { sessionID: deleted!.id } });
    while (lists.olderFrom.get()["garden"] !== undefined) {
      const before = lists.byProject.get()["garden"]!.length;
      await lists.readOlder("garden");
      await lists.readNewest("garden"); // as after each of the agent's turns
      const isWhole = lists.olderFrom.get()["garden"] === undefined;
      // A round that adds nothing fails here instead of looping forever. Only the last may: of 999
      // chats the page at 799 is still full, and an empty one at 999 ends the list.
      assert.ok(isWhole || lists.byProject.get()["garden"]!.length > before);
    }
    const listed = lists.byProject.get()["garden"]!.map(({ id }) => id);
    assert.deepEqual(
      listed,
      stored.garden.filter(({ isRun }) => !isRun).map(({ id }) => id),
    );
    assert.equal(listed.length, own - 1);
  });
}

test("a search finds old chats by words of their title and their project, in any order", async () => {
  // No title has "kitchen", so that word must match the project's name. Chat 876 lies beyond the
  // first four pages of 200.
  const lists = listsOf({ garden: makeChats(900), kitchen: makeChats(900) });
  const found = await lists.search("spring KITCHEN 876", 20);
  const named = found.map(({ title, project }) => `${project.name}: ${title}`);
  assert.deepEqual(named, ["kitchen: Plan 876 for spring"]);
});
