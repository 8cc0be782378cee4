// A chat from the keyboard to the model and back, through page, shell, server and engine.
import assert from "node:assert/strict";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, test } from "node:test";
import { startApp } from "./start-app.ts";

/**
 * Drives one running app through its real page and checks both what the page shows and what lands
 * on disk. The tests run one after another and share that app, so files, added folders and changed
 * faults outlive the test that made them; only the chat is new each time. Where a turn stops at a
 * question, a test uses say, presses a button and then reads answer, because ask has nobody to
 * press it.
 */
const app = await startApp({ holdDialogs: true });
beforeEach(() => app.newChat());

/**
 * The folder lies under the home folder, beside the projects. The recursive mkdir allows a nested
 * name such as Documents/Reports and a folder that is already there.
 */
async function writeOutside(folderName: string, text: string) {
  const folder = join(app.home, folderName);
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "note.txt"), text);
  return { folder, file: join(folder, "note.txt") };
}

/**
 * The picker appears only after the click, and its answer must carry the id of that very picker.
 * The page must already show an "Add folder" button.
 */
async function addFolder(folder: string) {
  await app.button("Add folder").click();
  await app.control.answer((await app.control.nextShown("picker")).id, { paths: [folder] });
}

test("the agent writes into the project, and the chat is there after a reload", async () => {
  assert.match(await app.ask("write tea to list.txt"), /wrote list\.txt/);
  // The reply only proves what the model said; the file proves that the tool ran.
  assert.equal(await readFile(join(app.project, "list.txt"), "utf8"), "tea\n");

  await app.page.reload();
  await app.conversation().getByRole("group").getByText("list.txt").click();
  // The page shows the tool's input as JSON, so this looks for a backslash and an n, not for a
  // line break.
  await app.conversation().getByText('"content": "tea\\n"').waitFor();
  await app.button("Write tea to list.txt").waitFor();
});

test("another project's file is refused until its folder is added to this project", async () => {
  await app.ask("read ../diary/today.md");
  await app.conversation().getByText("Outside this chat's folders").waitFor();

  const diary = join(app.project, "..", "diary");
  // writeFile makes no folders, so the diary project must already lie beside the open one.
  await writeFile(join(diary, "today.md"), "Rain all day.");
  await app.button("More for garden").click();
  await app.page.getByRole("menuitem", { name: "Other folders" }).click();
  await addFolder(diary);
  // Wait until the folder is listed before closing the dialog.
  await app.button("Remove").waitFor();
  await app.button("Done").click();
  // The same words in the same chat now succeed, so the added folder counts for a chat that had
  // already begun.
  assert.match(await app.ask("read ../diary/today.md"), /Rain all day/);
});

test("a file elsewhere is read only after a yes, and the question outlives a reload", async () => {
  const { file } = await writeOutside("Letters", "Dear Ada");
  await app.say(`read ${file}`);
  await app.button("Deny").click();
  assert.doesNotMatch(await app.answer(), /Dear Ada/);

  // The earlier no covered one request only: the same words bring up the question again.
  await app.say(`read ${file}`);
  await app.button("Allow").waitFor();
  await app.page.reload();
  // After the reload the question must still name the file, or the member couldn't tell what the
  // yes is for.
  await app.page
    .getByRole("region", { name: /^Allow the agent/ })
    .getByText(file)
    .waitFor();
  await app.button("Allow").click();
  assert.match(await app.answer(), /Dear Ada/);
  await app.page.locator(".composer textarea:focus").waitFor();
});

test("the agent's own question gets the chosen answer", async () => {
  const options = [{ label: "North" }, { label: "South" }];
  await app.say(
    `call question with ${JSON.stringify({ questions: [{ question: "Which bed?", options }] })}`,
  );
  await app.page.getByRole("radio", { name: "South" }).check();
  await app.button("Answer").click();
  assert.match(await app.answer(), /Which bed\? South/);
});

test("Stop ends a turn whose command would run for ever", async () => {
  // The interval keeps the process alive, so the turn can't end by itself before Stop is pressed.
  await app.say('run `node -e "setInterval(Date, 1000)"`');
  await app.conversation().getByRole("group").getByText("setInterval").waitFor();
  await app.button("Stop").click();
  await app.conversation().getByText("Stopped.").waitFor();
  // The word "Stopped." isn't enough: the button must go too, as a sign that the page no longer
  // counts the turn as running.
  await app.button("Stop").waitFor({ state: "hidden" });
});

test("an answer's Markdown is drawn, but no HTML, image or script link in it", async () => {
  const text = "**bold** <img src=x> ![i](http://127.0.0.1:1/i) [a](javascript:alert(1)) end";
  await app.ask(text); // the model quotes what it doesn't understand
  const reply = app.conversation().getByRole("article", { name: "Agent" }).last();
  assert.equal(await reply.locator("strong").innerText(), "bold");
  // The tag must be readable as plain text, not silently dropped.
  assert.match(await reply.innerText(), /<img src=x/);
  // count doesn't wait, so it comes after the checks that need the reply to be drawn.
  assert.equal(await reply.locator('img, [href^="javascript"]').count(), 0);
});

test("a chat is deleted through the engine's mount, where the server's features hear of it", async () => {
  await app.ask("write salt to soup.txt");
  const chat = app.button("Write salt to soup.txt");
  await chat.hover();
  await app.button("More for Write salt to soup.txt").click();
  await app.page.getByRole("menuitem", { name: "Delete" }).click();
  // Listening starts before the click and is awaited after it; otherwise the request could pass
  // unnoticed.
  const deletion = app.page.waitForRequest((request) => request.method() === "DELETE");
  await app.button("Delete").click();
  assert.match((await deletion).url(), /\/opencode\/session\/[^/]+$/);
  await chat.waitFor({ state: "detached" });
});

test("a refusal of the model's API is shown as its sentence", async (t) => {
  app.cloud.changeFaults("no-quota");
  // Runs even when the test fails, because the next test uses the same app.
  t.after(() => app.cloud.changeFaults(""));
  await app.say("list the files");
  assert.match(await app.conversation().getByRole("alert").innerText(), /quota/i);
});

test("a chat without a project reads a folder that was added to it, without asking", async () => {
  const { folder, file } = await writeOutside(join("Documents", "Reports"), "All is well");
  await app.button("New chat without a project").click();
  await addFolder(folder);
  await app.button("Remove Reports").waitFor();
  // No button is pressed here, so a permission question would leave this without an answer.
  assert.match(await app.ask(`read ${file}`), /All is well/);
});
