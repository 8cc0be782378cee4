// What a member still finds after a year, when there is more of everything than fits on the screen.
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { addChats } from "../bench/many-chats.ts";
import { startApp } from "./start-app.ts";

const app = await startApp();
await app.newChat();
await app.ask("list the files");
await app.quit();
const [database] = globSync(join(app.userData, "**/opencode.db"));
addChats(database!, app.project, 450);
await app.restart();

const titleOf = (number: number) => `Chat ${number}: what became of the plan we made in spring`;
const opened = (number: number) =>
  app.page.getByRole("heading", { name: titleOf(number) }).waitFor();

test("the oldest of many chats is listed, and found by a word of its name", async () => {
  const garden = app.page.getByRole("region", { name: "garden", exact: true });
  await garden.getByRole("button", { name: "Show all" }).click();
  const older = garden.getByRole("button", { name: "Show older chats" });
  await older.click();
  await older.click();
  await garden.getByRole("button", { name: titleOf(0), exact: true }).click();
  await opened(0);
  await older.waitFor({ state: "detached" });

  await app.page.reload();
  await app.page.getByRole("button", { name: "Search" }).click();
  await app.page.getByRole("textbox", { name: "Search chats and actions" }).fill("123 garden");
  await app.page
    .getByRole("dialog")
    .getByRole("button", { name: titleOf(123) })
    .click();
  await opened(123);
});

test("the agent finds and reads a chat that no list on the page holds", async () => {
  await app.page.reload();
  await app.newChat();
  const ask = (id: string, args: object) =>
    app.ask(`call ombrelay_query with ${JSON.stringify({ id, args })}`);
  const found = await ask("session.search", { query: "spring 124" });
  const [, sessionId] = /"sessionId":"(ses_\w+)","title":"Chat 124:/.exec(found) ?? [];
  assert.match(await ask("session.read", { sessionId }), /"title":"Chat 124:.*"messages":\[\]/);
});
