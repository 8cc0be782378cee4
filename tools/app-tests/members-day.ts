// A new member's day, by keys and clicks alone. The test runs it, and the bench measures it.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { waitFor } from "desktop-stand-in";
import { fixturePath } from "../../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import { startSite } from "./browser-site.ts";
import type { TestApp } from "./start-app.ts";

/**
 * The Skills page shows the description, and the scheduled task calls the skill by its name.
 */
const SKILL = "---\nname: tea\ndescription: Brews tea\n---\nSteep for three minutes.\n";

/** Steps by name, each building on those before it. The app must not be signed in yet. */
export function membersDay(app: TestApp): Record<string, () => Promise<void>> {
  // Set by the step that makes the project and read by later ones, which need it to find the files
  // there.
  let project = "";
  const shows = (words: string | RegExp) => app.page.getByText(words).first().waitFor();
  // Answers the picker that the click before it opened. It depends on dialogs being held, which
  // the first step arranges.
  const pick = async (path: string) =>
    app.control.answer((await app.control.nextShown("picker")).id, { paths: [path] });
  const openTasks = () => app.page.getByRole("button", { name: /^Scheduled tasks/ }).click();

  async function openPublishedPage() {
    await app.button("Open page").click();
    // The published page is a layer above the window's own page, so app.page can't see it. The
    // first layer is the window itself, hence index 1.
    await waitFor("the published page", async () =>
      (await app.control.windows()).some(({ layers }) => layers[1]?.url.includes("embed=app")),
    );
  }

  // Object.entries gives these names in the order written here, which is the order of the day.
  // Moving a step changes what the later ones find.
  return {
    async "signs in and chooses the organisation"() {
      await app.button("Sign in").click();
      await app.button("Use Example Works").click();
      // From here on a file picker waits for pick instead of opening for a person.
      await app.control.holdDialogs();
    },

    async "makes a project"() {
      await app.button("Add a project").click();
      await app.page.getByRole("menuitem", { name: "New project" }).click();
      await app.page.getByLabel("Name").fill("Orchard");
      await app.button("Create").click();
      await app.page.getByRole("heading", { name: "Orchard / New chat" }).waitFor();
      // Waits for the heading first, so the project exists by the time it is asked for. The newest
      // project is taken to be the last in the list.
      project = (await app.invoke("workspaceBootstrap")).workspaces.at(-1)!.path;
    },

    async "attaches a workbook and asks about it"() {
      await app.button("Attach").click();
      await pick(fixturePath("harvest.xlsx"));
      await app.page.locator(".composer .chip:not(:has(.spinner))").waitFor();
      assert.match(await app.ask("What grew best?"), /I read .*\.csv:/);
    },

    async "allows a command in a folder outside the project"() {
      // The folder lies in the home folder and not in the project, which is what makes the app ask
      // before the command runs.
      const workdir = join(app.home, "Letters");
      await mkdir(workdir);
      await writeFile(join(workdir, "ada.txt"), "Dear Ada");
      // Only sends the message: the reply can't come until Allow is clicked, so ask would never
      // return.
      await app.say(`call bash with ${JSON.stringify({ command: "cat ada.txt", workdir })}`);
      await app.button("Allow").click();
      assert.match(await app.answer(), /Dear Ada/);
    },

    async "has the agent read a web page"() {
      // Leaving the step disposes of the stack, which stops the site even when the assertion
      // throws. The method adopt hands the site back, so page can be called on it at once.
      using site = new DisposableStack();
      const url = site
        .adopt(await startSite(), ({ stop }) => stop())
        .page("<h1>Frost tonight</h1>");
      assert.match(await app.ask(`browse ${url} then call web_snapshot`), /Frost tonight/);
    },

    async "has it use a capability of the organisation"() {
      assert.match(await app.ask("use tickets.list"), /out of toner/);
    },

    async "has it write a page, publish it and print it"() {
      await app.ask("write Apples to news.html");
      await app.ask("print news.html as a PDF");
      // A PDF is binary, and latin1 turns each byte into one character, so the signature at its
      // start can be matched as text.
      assert.match(await readFile(join(project, "news.pdf"), "latin1"), /^%PDF-/);
      // The published address ends in an id of 36 characters, the length of a UUID with its four
      // hyphens.
      assert.match(await app.ask("publish news.html"), /\/a\/[\da-f-]{36}/);
    },

    "opens the published page beside the chat": openPublishedPage,

    async "imports a skill"() {
      const archive = join(app.home, "tea.skill");
      // The archive is an ordinary zip under another extension, with the skill in a folder of its
      // own name.
      await writeFile(archive, makeZip([{ name: "tea/SKILL.md", data: SKILL }]));
      await app.openSettings("Skills");
      await app.button("Import archive").click();
      await pick(archive);
      await shows("Brews tea");
    },

    async "saves a task and runs it"() {
      await openTasks();
      await app.button("New task").click();
      await app.page.getByLabel("Name", { exact: true }).fill("Tea break");
      // The prompt uses the skill imported in the step before, so "Completed" depends on both.
      await app.page
        .getByRole("textbox", { name: "Prompt" })
        .fill('call skill with {"name": "tea"}');
      await app.button("Save").click();
      await app.button("Run now").click();
      await shows("Completed");
    },

    async "quits, starts again and finds it all"() {
      await app.restart();
      await openTasks();
      await app.page.getByRole("heading", { name: "Tea break" }).waitFor();
      await shows("Completed");
      await app.openSettings("Skills");
      await shows("Brews tea");
      // The chat goes by the words of its first question. The web page was read in the same chat,
      // so its text must be found there after the restart.
      await app.page.getByRole("button", { name: /^What grew best/ }).click();
      await app.conversation().getByText("Frost tonight").last().waitFor();
      await openPublishedPage();
    },

    async "signs out and resets the app, and keeps the files"() {
      await app.openSettings("Account");
      await app.button("Sign out").click();
      await app.button("Sign in").waitFor();
      await app.button("Reset…").click();
      await app.button("Reset and restart").click();
      // The click ends the running app. The window of the new one has to be there before anything
      // more is asked of it.
      await app.relaunched();
      await app.button("Sign in").waitFor();
      assert.equal(await app.invoke("__ranHereBefore"), false);
      // A reset takes the app's own data, while the project folder belongs to the member and
      // stays.
      assert.ok(existsSync(join(project, "news.pdf")));
    },
  };
}
