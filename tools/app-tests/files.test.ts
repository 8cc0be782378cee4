// Attached files, presented files and the editor, in the whole app.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { test } from "node:test";
import { waitFor } from "desktop-stand-in";
import {
  fixture,
  fixturePath,
} from "../../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import { ROOT } from "../start/places.ts";
import { startApp } from "./start-app.ts";

/**
 * All tests here share this one app, so attachments of an earlier test are still there for a later
 * one. Dialogs are held: the file picker stays open until attach answers it.
 */
const app = await startApp({ holdDialogs: true });

/** Returns what the window says of the file. */
async function attach(path: string): Promise<string> {
  await app.button("Attach").click();
  await app.control.answer((await app.control.nextShown("picker")).id, { paths: [path] });
  // The selector matches once the chip has no spinner, so the text read next is the outcome and
  // not the progress. The composer must hold no other chip, since innerText fails when its locator
  // matches two.
  await app.page.locator(".composer .chip:not(:has(.spinner))").waitFor();
  const said = await app.page.locator(".composer .chip").innerText();
  if (!said.includes("Still being read")) return said;
  // The window hears only of a text that was read within five seconds.
  await app.button(`Remove ${basename(path)}`).click();
  // Starts over with the same file after taking the chip out, as often as the read is too slow. It
  // has no limit of its own.
  return attach(path);
}

async function attachNew(name: string, content: string | Buffer) {
  await writeFile(join(app.home, name), content);
  return attach(join(app.home, name));
}

/** Of the requests that the model API got, those with these words in them. */
const requestsWith = (words: string) =>
  app.cloud.requests.map(({ body }) => body).filter((body) => body.includes(words));

test("a workbook reaches the model as one line, which shrinks a message later", async () => {
  await app.newChat();
  assert.match(await attach(fixturePath("harvest.xlsx")), /harvest\.xlsx\s+\d sheets?/);
  assert.match(await app.ask("What grew best?"), /I read .*\.csv:/);

  // The request for the title can come after the answer. Without this wait, the two checks for
  // absent words could pass before that request was there to be searched.
  await waitFor("the call for the title", () => requestsWith("Excel workbook, being read")[0]);
  // 40 base64 characters stand for the first 30 bytes of the file, enough to recognise the
  // workbook if it were sent raw.
  const bytes = fixture("harvest.xlsx").toString("base64").slice(0, 40);
  assert.deepEqual(requestsWith(bytes), []);
  assert.deepEqual(requestsWith("can't be shown here"), []);

  await app.ask("Thank you kindly");
  const [later = ""] = requestsWith("Thank you kindly");
  assert.match(later, /1 file attached on turn 1, listed in /);
  // The body is searched as JSON text, where a quote inside a string has a backslash before it.
  // The pattern therefore looks for both characters.
  assert.doesNotMatch(later, /Attached file \\"harvest/);
});

test("the member hears at once why a file can't be read, and taking it out removes it", async () => {
  await app.newChat();
  // A Word file is a zip archive, whose directory stands at the end. The first 2000 bytes thus
  // keep the start of a real file but can't be opened.
  const half = fixture("lease.docx").subarray(0, 2000);
  assert.match(await attachNew("half.docx", half), /Can't be read: damaged, or not a Word file/);
  const isStored = async () => {
    const inbox = `GET /workspace/${await projectId()}/inbox`;
    const { items } = await app.server<{ items: { name: string }[] }>(inbox);
    return items.some(({ name }) => name === "half.docx");
  };
  // An unreadable file is stored all the same. Without this check, the wait for its removal could
  // succeed although nothing had ever been there.
  assert.ok(await isStored());
  await app.button("Remove half.docx").click();
  await waitFor("the removal", async () => !(await isStored()));
});

/**
 * Asks the server anew on each call, so the answer is the project that is active at that moment.
 */
const projectId = async () => (await app.server<{ activeId: string }>("GET /workspaces")).activeId;

test("an image is described once, and only the model that describes it gets its pixels", async () => {
  await app.newChat();
  await attach(join(ROOT, "stand-ins/page/public/brivane-mark.png"));
  const answer = await app.ask("read plan.md then list the files");
  assert.match(answer, /listed the files/);
  // Takes the first request with an image apart from the rest. The turn has two tool steps, so
  // pixels that went along with the chat would show up in the rest, which must be empty.
  const [described, ...again] = requestsWith("image_url");
  assert.deepEqual([described?.includes("Describe this image"), again], [true, []]);

  const last = requestsWith("Its pixels are not in this message").at(-1) ?? "";
  assert.match(last, /A PNG image of \d+ bytes/);
  // The image's id comes from what the model was sent, so this also shows that the model is told
  // enough to ask about the image.
  const question = JSON.stringify({ image: /img_\w{8}/.exec(last)?.[0], question: "How large?" });
  assert.match(await app.ask(`call look_at_image with ${question}`), /\d+ by \d+ pixels/);
});

test("an attached script runs only after the member's yes", {
  skip: process.platform === "win32",
}, async () => {
  await app.newChat();
  await attachNew("greet.sh", 'echo "hello $1" > greeting.txt\n');
  assert.match(await app.ask("What is this?"), /greeting\.txt/);
  // The path is the one the model was given for the stored copy, not that of the file in the home
  // folder.
  const path = /Copy: (.+?greet\.sh)\./.exec(requestsWith("greet.sh").at(-1) ?? "")?.[1];
  // The argument holds a dollar sign to show that no shell expands it: the script must write the
  // five characters $HOME, not a folder's path.
  const order = `call run_attached_file with ${JSON.stringify({ path, args: ["$HOME"] })}`;
  const question = app.page.getByRole("region", { name: "Run greet.sh?" });
  const greeting = join(app.project, "greeting.txt");

  // Sends without waiting for the reply, because the turn can't end before the question is
  // answered. Using ask here would wait in vain.
  await app.say(order);
  await question.getByRole("button", { name: "Deny" }).click();
  await app.answer();
  // Checked after the agent's answer, so a script that ran despite the refusal would have had the
  // time to write its file.
  assert.ok(!existsSync(greeting));

  await app.say(order);
  await question.getByRole("button", { name: "Allow", exact: true }).click();
  assert.match(await app.answer(), /exit code 0/);
  assert.equal(await readFile(greeting, "utf8"), "hello $HOME\n");
  // The script writes to a relative path, and the greeting lies in the project. The folder of the
  // copy must still hold the script alone.
  assert.deepEqual(await readdir(join(path ?? "", "..")), ["greet.sh"]);
});

test("an attachment is listed after its chat was deleted, until the member removes it", async () => {
  await app.newChat();
  await attachNew("tea.txt", "Mint");
  await app.ask("keep the recipe");
  const inbox = `/workspace/${await projectId()}`;
  // Takes the first chat in the list for the one just used, so the list has to put the newest
  // first.
  const [chat] = (await app.server<{ items: { id: string }[] }>(`GET ${inbox}/sessions?limit=1`))
    .items;
  await app.server(`DELETE ${inbox}/sessions/${chat?.id}`);

  await app.button("Show side panel").click();
  await app.button("Attachments").click();
  // The first name is a single file, the second the row that gathers copies of older chats. Each
  // must be gone before the next is clicked.
  for (const name of ["tea.txt", "the copies of an older or deleted chat"]) {
    await app.button(`Remove ${name}`).click();
    await app.page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
    await app.button(`Remove ${name}`).waitFor({ state: "detached" });
  }
  // The script test attached greet.sh, and its chat was not deleted, so neither removal may take
  // it.
  await app.page
    .getByRole("region", { name: "Attachments" })
    .getByText("greet.sh")
    .first()
    .waitFor();
  // The next test clicks the button that shows the side panel, and so has to find the panel
  // closed.
  await app.button("Close Attachments").click();
});

test("a presented poem is listed, and a save over the agent's later change is refused", async () => {
  await app.newChat();
  assert.match(
    await app.ask("write a poem to poem.txt and present poem.txt as Morning"),
    /presented/,
  );
  await app.button("Show side panel").click();
  await app.button("Artifacts").click();
  const listed = app.page.getByRole("region", { name: "Artifacts" });
  await listed.getByText("Morning").waitFor();

  await app.button("New tab").click();
  await app.page.getByRole("menuitem", { name: "Files" }).click();
  await app.page.getByRole("navigation", { name: "Files" }).getByText("poem.txt").click();
  const editor = app.page.getByRole("textbox", { name: "Text of poem.txt" });
  const onDisk = () => readFile(join(app.project, "poem.txt"), "utf8");
  await editor.fill("Mine");
  await app.button("Save").click();
  // This button goes once nothing is unsaved, which tells that the save is over and the disk can
  // be read.
  await app.button("Discard my changes").waitFor({ state: "hidden" });
  assert.equal(await onDisk(), "Mine");

  // The edit starts from the saved "Mine" and stays unsaved while the agent turns the file into
  // "Theirs". The save must then leave the file alone and keep the member's text in the editor.
  await editor.fill("Mine, and more");
  await app.ask("replace Mine with Theirs in poem.txt");
  await app.button("Save").click();
  await app.page.getByRole("alert").getByText("the file has changed").waitFor();
  assert.deepEqual([await onDisk(), await editor.inputValue()], ["Theirs", "Mine, and more"]);
});
