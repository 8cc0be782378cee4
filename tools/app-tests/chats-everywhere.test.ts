// The chats of all projects are at hand, although the engine works only in the project that is open.
import assert from "node:assert/strict";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { waitFor } from "desktop-stand-in";
import { startApp } from "./start-app.ts";

/**
 * Fills eight projects with eight chats each, restarts the app, and compares what the page lists
 * with the folders the engine has really worked in. A small plugin is the witness: each time it is
 * loaded it appends its folder to a file, which workedIn reads back. Each test removes that file
 * before a restart, so only the new run counts.
 */
const NAMES = ["Apple", "Birch", "Cedar", "Elm", "Fir", "Hazel", "Larch", "Maple"];
const CHATS = ["talk", "list", "plan", "letter", "budget", "menu", "trip", "song"];

const app = await startApp();
// The engine loads its plugins anew in each folder in which it works.
const witness = join(app.home, "witness.ts");
const worked = join(app.home, "worked-in.txt");
await writeFile(
  witness,
  `import { appendFileSync } from "node:fs";
  export const witness = async ({ directory }) => {
    appendFileSync(${JSON.stringify(worked)}, directory + "\\n");
    return {};
  };`,
);
/**
 * Compares whole lines and answers in the order of NAMES, however often or in whatever order the
 * folders were written. It fails while the file doesn't exist, that is, between rm and the first
 * load.
 */
async function workedIn() {
  const folders = (await readFile(worked, "utf8")).split("\n");
  return NAMES.filter((name) => folders.includes(join(app.home, "Projects", name)));
}

const { activeId } = await app.server<{ activeId: string }>("GET /workspaces");
await app.server(`POST /workspace/${activeId}/plugins`, { spec: witness });
for (const name of NAMES) {
  const id = await app.addProject(join(app.home, "Projects", name));
  for (const chat of CHATS) {
    await app.server(`POST /workspace/${id}/sessions`, { title: `${name} ${chat}` });
  }
}

const region = (name: string) => app.page.getByRole("region", { name, exact: true });

test("after a restart all chats are listed and found, and only the open project is worked in", async () => {
  // Setting up the projects has already left lines in the file.
  await rm(worked);
  await app.restart();
  for (const name of NAMES) {
    await region(name).getByRole("button", { name: "Show all" }).click();
    for (const chat of CHATS) {
      // Without exact, "Apple talk" would also match the button "More for Apple talk".
      await region(name)
        .getByRole("button", { name: `${name} ${chat}`, exact: true })
        .waitFor();
    }
  }
  await app.page.getByRole("button", { name: "Search" }).click();
  const field = app.page.getByRole("textbox", { name: "Search chats and actions" });
  await field.fill("budget");
  for (const name of NAMES) {
    // Looks only inside the dialog, since the list behind it has buttons with the same names.
    await app.page
      .getByRole("dialog")
      .getByRole("button", { name: `${name} budget` })
      .waitFor();
  }
  await app.page.keyboard.press("Escape");
  // Checked last, so that listing or searching chats would show up here if it set the engine to
  // work. Maple was added last and is the open project.
  assert.deepEqual(await workedIn(), ["Maple"]);
});

test("a chat's new name is there after the app was killed", async () => {
  await app.button("More for Birch plan").click();
  await app.page.getByRole("menuitem", { name: "Rename" }).click();
  await app.page.getByRole("textbox", { name: "Name" }).fill("Birch secret");
  await app.page.getByRole("dialog").getByRole("button", { name: "Rename" }).click();
  await app.button("Birch secret").waitFor();

  const { pid } = app;
  // SIGKILL leaves the app no chance to save on its way out, so the name must have been stored
  // before.
  process.kill(pid, "SIGKILL");
  await waitFor("the app to end", () => !isRunning(pid));
  await rm(worked);
  await app.restart();
  await app.button("Birch secret").waitFor();
  for (const name of NAMES) await region(name).getByRole("button", { name: "Show all" }).waitFor();
  // The engine answers before it has loaded the plugins.
  await waitFor("the engine to load them in both", async () => (await workedIn()).length > 1);
  // Birch, where the chat was renamed, now comes in addition to Maple; the six others still stay
  // untouched.
  assert.deepEqual(await workedIn(), ["Birch", "Maple"]);
});
