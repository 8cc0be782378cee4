// What a member still finds after a year, when there is more of everything than fits on the screen.
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { addChats, addLongChat, forgetRecordedChats } from "../bench/many-chats.ts";
import { startApp } from "./start-app.ts";

const app = await startApp();
// A real chat comes first, so that the app makes its database. The app is then closed, and the
// many chats are written straight into the file before the next start reads it.
await app.newChat();
await app.ask("list the files");
await app.quit();
const [database] = globSync(join(app.userData, "**/opencode.db"));
addChats(database!, app.project, 450);
addLongChat(database!, app.project, 400);
forgetRecordedChats(app);
await app.restart();

/**
 * Has to give the same titles as addChats writes, since the tests find chats by them.
 */
const titleOf = (number: number) => `Chat ${number}: what became of the plan we made in spring`;
const opened = (number: number) =>
  app.page.getByRole("heading", { name: titleOf(number) }).waitFor();

test("the oldest of many chats is listed, and found by a word of its name", async () => {
  const garden = app.page.getByRole("region", { name: "garden", exact: true });
  await garden.getByRole("button", { name: "Show all" }).click();
  const older = garden.getByRole("button", { name: "Show older chats" });
  const listed = (number: number) =>
    garden.getByRole("button", { name: titleOf(number), exact: true });
  await older.click();
  // Chat 60 shows that the first batch of older chats has come. The second click then reaches chat
  // 0, after which the button goes because nothing older is left.
  await listed(60).waitFor();
  await older.click();
  await listed(0).click();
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
  // Reloading drops the lists that the test before had unfolded, so the agent can't owe the chat
  // to them.
  await app.page.reload();
  await app.newChat();
  const ask = (id: string, args: object) =>
    app.ask(`call ombrelay_query with ${JSON.stringify({ id, args })}`);
  const found = await ask("session.search", { query: "spring 124" });
  const [, sessionId] = /"sessionId":"(ses_\w+)","title":"Chat 124:/.exec(found) ?? [];
  assert.match(await ask("session.read", { sessionId }), /"title":"Chat 124:.*"messages":\[\]/);
});

test("a long chat is read once at a start, and scrolling up reaches its first message", async () => {
  await app.button("A chat of 400 messages").click();
  // The colon keeps numbers apart: "Message 3:" is not found in "Message 39:".
  const message = (number: number) => app.conversation().getByText(`Message ${number}:`);
  await message(399).waitFor();
  const asked: string[] = [];
  // Listens from before the reload, so that the very first read is counted too.
  app.page.on("request", (request) => {
    if (/\/messages?\?/.test(request.url())) asked.push(new URL(request.url()).search);
  });
  await app.page.reload();
  await message(399).waitFor();
  await app.page
    .getByRole("log", { name: "Conversation" })
    .and(app.page.locator("[data-state=idle]"))
    .waitFor();
  // By now the conversation is idle, so a second read would have been seen. Of messages 0 to 399,
  // a limit of 50 brings 350 to 399.
  assert.deepEqual(asked, ["?limit=50"]);
  assert.equal(await message(0).count(), 0);

  const scroller = app.page.locator(".conversation-scroller");
  const topOf = async (number: number) => (await message(number).boundingBox())?.y ?? 0;
  await scroller.evaluate((element) => element.scrollTo(0, 0));
  // Message 350 is the oldest one loaded. Its place is noted before older ones are put in above
  // it, and may shift by less than 3 pixels.
  const top = await topOf(350);
  await message(300).waitFor({ state: "attached" });
  assert.ok(Math.abs((await topOf(350)) - top) < 3, "what is in view stays there");
  // Each jump to the top asks for older messages, until the first is in the page.
  while ((await message(0).count()) === 0) {
    await scroller.evaluate((element) => element.scrollTo(0, 0));
  }
  assert.match(await app.ask("list the files"), /listed the files/);
});
