// Skills and plugins, as the member brings them in and the agent uses them.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { appendFile, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { waitFor } from "desktop-stand-in";
import { startApp } from "./start-app.ts";

const app = await startApp({ holdDialogs: true });
const skillsFolder = await app.invoke("resolveSkillRoot");

/**
 * Looks only inside the open dialog, because the page behind it has buttons of similar names, such
 * as "Remove tea" beside the dialog's "Remove".
 */
const inDialog = (name: string) =>
  app.page.getByRole("dialog").getByRole("button", { name, exact: true });
const loadSkill = (name: string) => app.ask(`call skill with {"name": "${name}"}`);
/**
 * Takes the shortest text up to ". Paths", so "files are in /a/tea. Paths" gives "/a/tea". Without
 * a match the whole answer comes back, so that a later failure shows what was said.
 */
const folderIn = (answer: string) => /files are in (.+?)\. Paths/.exec(answer)?.[1] ?? answer;

test("an imported archive is listed and loaded by the agent; it is edited and removed in the page", async () => {
  const skillMd = "---\nname: tea\ndescription: Brews tea\n---\nSteep for three minutes.\n";
  const archive = join(app.home, "tea.skill");
  // Method 8 is deflate, so the import has to unpack the entry and can't just copy its bytes. The
  // entry lies in a folder named after the skill.
  await writeFile(archive, makeZip([{ name: "tea/SKILL.md", data: skillMd, method: 8 }]));
  await app.openSettings("Skills");
  await app.page.getByText("office", { exact: true }).waitFor();
  await app.button("Import archive").click();
  // With dialogs held, the picker stays open until this answer, which stands for the member's
  // choice of the archive.
  await app.control.answer((await app.control.nextShown("picker")).id, { paths: [archive] });

  await app.button("Edit tea").click();
  await app.page.getByLabel("SKILL.md").fill(skillMd.replace("Brews", "Makes"));
  await inDialog("Save").click();
  await app.page.getByText("Makes tea").waitFor();
  await app.newChat();
  assert.match(await loadSkill("tea"), /Steep for three minutes/);

  await app.openSettings("Skills");
  await app.button("Remove tea").click();
  await inDialog("Remove").click();
  await app.button("Edit tea").waitFor({ state: "detached" });
  // The button's disappearance proves only that the list changed; this proves that the folder went
  // too. It also requires that no earlier test has saved a skill.
  assert.deepEqual(await readdir(skillsFolder), []);
});

test("a draft is saved only by the member, and only as it was shown", async () => {
  await app.newChat();
  const shown = await app.ask("make a skill weekly-report");
  // The clash of names is only reported: the draft is shown all the same, and its path is read
  // from the same answer.
  assert.match(shown, /An organisation skill is already named weekly-report/);
  const draft = join(/The draft at (.+) is shown/.exec(shown)![1]!, "SKILL.md");
  await app.button("Save").waitFor();
  // Changes the draft on disk behind the card that is already on screen, so what "Save" would
  // store is no longer what the member saw.
  await appendFile(draft, "One more step.\n");
  await app.button("Save").click();
  await app.page.getByText("The draft changed after it was shown").waitFor();
  assert.ok(!existsSync(join(skillsFolder, "weekly-report")));

  await app.newChat();
  // Showing the draft again makes the changed text the one on screen. The same button now works,
  // and the saved file has the added line.
  await app.ask("show the skill weekly-report");
  await app.button("Save").click();
  await app.page.getByText("Saved", { exact: true }).waitFor();
  assert.match(await readFile(join(skillsFolder, "weekly-report/SKILL.md"), "utf8"), /One more/);
  // The path of the SKILL.md is accepted in place of its folder, and a relative path will do. The
  // project's folder, tried next, is refused for lying outside.
  const byFile = await app.ask('call create_skill with {"path": "weekly-report/SKILL.md"}');
  assert.match(byFile, /weekly-report is shown to the member/);
  const outside = await app.ask(`call create_skill with ${JSON.stringify({ path: app.project })}`);
  assert.match(outside, /A draft must be a folder inside/);
  assert.match(await app.ask("make a skill word-count"), /A colleague shares a skill of this name/);
});

test("a changed skill keeps the files that the agent's first draft of the change lacks", async () => {
  // The saved skill is written straight to disk with two files, so that the agent's draft, which
  // lacks form.md, has something to lose.
  const letters = join(skillsFolder, "letters");
  await mkdir(letters);
  await writeFile(join(letters, "SKILL.md"), "---\nname: letters\ndescription: Old\n---\nWrite.\n");
  await writeFile(join(letters, "form.md"), "Dear\n");
  await app.newChat();
  const lacking = await app.ask("make a skill letters");
  assert.match(lacking, /would be without them: "form\.md"\./);
  // The first group is the draft's folder and the second the folder to copy from. The answer thus
  // holds all that the agent needs to complete its draft.
  const [, draft, folder] = /The draft at (.+) is shown.* copy them from (.+) into/.exec(lacking)!;
  await app.ask(`run \`cp "${folder}/form.md" "${draft}"\``);
  assert.doesNotMatch(await app.ask("show the skill letters"), /without/);
  // The chat now shows two cards with this button. Index 1 is the second, which shows the
  // completed draft; index 0 belongs to the draft without form.md.
  await app.button("Replace the saved skill").nth(1).click();
  await app.page.getByText("Saved", { exact: true }).first().waitFor();
  // Sorted, because the order in which a folder lists its files isn't fixed.
  assert.deepEqual((await readdir(letters)).sort(), ["SKILL.md", "form.md"]);
});

test("plugins come from the organisation and a repository; a share waits for the member's yes", async () => {
  const plugins = join(app.userData, "agent", "plugins");
  // Lists the names at all depths as one text. A folder that doesn't exist yet counts as no
  // plugins and raises no error.
  const installed = async () =>
    (await readdir(plugins, { recursive: true }).catch(() => [])).join();
  // Needed only at the end of the test, where its removal makes the page read the list of skills
  // again.
  const own = join(skillsFolder, "own");
  await mkdir(own, { recursive: true });
  await writeFile(join(own, "SKILL.md"), "---\nname: own\ndescription: Mine\n---\nWrite.\n");
  await app.openSettings("Plugins");
  await app.button("Confirm Word count").click();
  // Pressing "Confirm" only opens the question; until "Allow" nothing of the shared plugin may be
  // on disk.
  assert.equal(await installed(), "");
  await inDialog("Allow").click();
  await app.button("Confirm Word count").waitFor({ state: "detached" });
  assert.match(await installed(), /count\.sh/);
  // Asks the engine's side what it offers to the agent, so the test sees more than files: an
  // installed plugin must be on offer, and a removed one must be gone.
  const offered = async () =>
    (await app.server<{ instruction: string }>("GET /experimental/connect/skills")).instruction;
  assert.match(await offered(), /word-count/);
  await app.button("Remove Word count").click();
  await app.page.getByText("Dismissed").waitFor();
  assert.equal(await installed(), "");
  assert.doesNotMatch(await offered(), /word-count/);

  await app.button("Install Sales kit").click();
  await app.button("Remove Sales kit").waitFor();
  assert.match(await installed(), /logo\.gif/);

  await app.button("Add from an address").click();
  await app.page.getByLabel("Address").fill("https://github.com/example/notes-kit");
  await inDialog("Look up").click();
  await inDialog("Install").click();
  await app.button("Remove Notes kit").waitFor();
  await app.button("Skills").click();
  // The list is read again after a change, and by then the engine has the plugin's skill.
  await app.button("Remove own").click();
  await inDialog("Remove").click();
  await app.page.getByText("meeting-notes", { exact: true }).waitFor();
});

test("an organisation skill's answer names a copy of its files, which goes at sign-out", async () => {
  await app.newChat();
  const answer = await app.ask(
    'call execute_capability with {"name": "plugin:handbook:expense-claim"}',
  );
  assert.match(answer, /make it writable/);
  const folder = folderIn(answer);
  assert.match(await app.ask(`read "${join(folder, "form.md")}"`), /Purpose:/);
  const files = await app.invoke("skillFiles", { capability: "plugin:handbook:expense-claim" });
  // The paths are relative to the skill's folder and include files in subfolders.
  assert.deepEqual(
    files?.map(({ path }) => path),
    ["SKILL.md", "form.md", "scripts/rates.sh"],
  );

  await app.openSettings("Account");
  await app.button("Sign out").click();
  // The folder is deleted some time after the click, hence the wait. The app is signed out from
  // here on, so a test that needs the member belongs above this one.
  await waitFor("the copy to go", async () => !existsSync(folder));
});
