// A project's connectors run only once the member or a task works there.

import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { isDeepStrictEqual } from "node:util";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { waitFor } from "desktop-stand-in";
import { startApp } from "./start-app.ts";

/**
 * The engine starts this program by a command line, which takes a path and not a file URL.
 */
const GREETER = fileURLToPath(
  import.meta.resolve("../../stand-ins/engine/src/mcp/fixture-program.ts"),
);
const OTHERS = ["attic", "barn", "cellar", "den", "yard", "porch"];

const app = await startApp();
const started = join(app.home, "connectors-started");
const notesStart = join(app.home, "notes-start.mjs");
// The file exists before any connector has started, so that reading it can't fail.
await writeFile(started, "");
// Node loads this module before the greeter, so each start adds one line with process id, folder
// and greeting, parted by tabs. The doubled backslashes leave \t and \n for the written module to
// interpret.
await writeFile(
  notesStart,
  `import { appendFileSync } from "node:fs";
  const { GREETING = "" } = process.env;
  appendFileSync(${JSON.stringify(started)}, [process.pid, process.cwd(), GREETING].join("\\t") + "\\n");`,
);
const connector = (name: string, GREETING: string) => ({
  name,
  config: {
    type: "local",
    command: [process.execPath, "--import", notesStart, GREETER],
    environment: { GREETING },
  },
});

/** The greetings of the connectors that run in each folder. */
async function running() {
  const found: Record<string, string[]> = {};
  for (const line of (await readFile(started, "utf8")).trim().split("\n")) {
    const [pid, folder = "", greeting = ""] = line.split("\t");
    // Lines of ended processes stay in the file, so only those whose process still runs count. A
    // live process in a folder ending in /garden with the greeting Hello gives { garden: ["Hello"]
    // }.
    if (isRunning(Number(pid))) (found[folder.split("/").at(-1)!] ??= []).push(greeting);
  }
  // Connectors start in no fixed order. Sorting makes the lists comparable, and expected lists
  // must be sorted too.
  for (const greetings of Object.values(found)) greetings.sort();
  return found;
}

/** Waits, since a reload ends a project's connectors and starts them again. */
const untilRunning = (expected: Record<string, string[]>) =>
  waitFor(`only ${JSON.stringify(expected)} to run`, async () =>
    isDeepStrictEqual(await running(), expected),
  );

type Project = { id: string; path: string };
/**
 * The first test fills this list and the later ones look projects up in it, so they can't run
 * without it.
 */
let projects: Project[] = [];
/**
 * The slash matters: without it, "den" would also match the folder "garden".
 */
const named = (name: string) => projects.find(({ path }) => path.endsWith(`/${name}`))!;

/** What the agent answers in a new chat of the project. */
async function ask({ id }: Project, text: string) {
  // Goes through the server and not the window, so the project gets work without being opened on
  // the screen.
  const chat = await app.server<{ item: { id: string } }>(`POST /workspace/${id}/sessions`, {
    title: "Trial",
  });
  const { parts } = await app.server<{ parts: { text?: string }[] }>(
    `POST /workspace/${id}/opencode/session/${chat.item.id}/message`,
    { parts: [{ type: "text", text }] },
  );
  return parts.at(-1)?.text ?? "";
}

type Health = {
  usable: boolean;
  engine: { status: string };
  delivery: { state: string; updatedAt: number | null };
};
const railIn = ({ id }: Project) =>
  app.server<Health>(`GET /workspace/${id}/mcp/brivane-cloud/health`);

test("after a start, only the open project's connectors run", async () => {
  await app.button("New chat without a project").click();
  await app.ask("hello");
  for (const name of OTHERS) await app.addProject(join(app.home, "Examples", name));
  projects = (await app.server<{ items: Project[] }>("GET /workspaces")).items;
  // The six folders added above and three other projects make nine.
  assert.equal(projects.length, OTHERS.length + 3);
  const open = named("garden");
  // Opened last, so that this is the project on screen when the app restarts.
  await app.button("garden").click();
  for (const name of ["notes", "mail"]) {
    await app.server(`POST /workspace/${open.id}/mcp`, connector(name, "Hello"));
    // The later tests call this tool with nobody there to answer a question about permission.
    await app.server(`PUT /app/mcp-servers/${name}/tools/say.hello`, { setting: "always_allow" });
  }

  // Only the engine can tell the chats of a project whose list was never read.
  for (const { id } of projects) await app.server(`GET /workspace/${id}/sessions`);
  await app.restart();
  // The window's last work at a start: it gives every project the rail's new token.
  for (const project of projects) {
    // Giving out the token touches every project and might start connectors there. Counting before
    // all have it could miss such a start.
    await waitFor(`the rail's entry for ${project.path}`, async () => {
      const { usable, delivery } = await railIn(project);
      return usable && delivery.updatedAt !== null;
    });
  }
  await untilRunning({ garden: ["Hello", "Hello"] });
  const { engine, delivery } = await railIn(named("barn"));
  // The rail's entry is there for barn, but nothing has connected yet, since no work was done in
  // that project.
  assert.deepEqual([engine.status, delivery.state], ["not_checked", "pending"]);
});

test("the first message in another project finds its connectors and the rail", async () => {
  const barn = named("barn");
  assert.match(await ask(barn, 'call notes_say_hello with {"name": "Ada"}'), /Hello Ada/);
  const { engine, delivery } = await railIn(barn);
  assert.deepEqual([engine.status, delivery.state], ["connected", "ready"]);
  await untilRunning({ garden: ["Hello", "Hello"], barn: ["Hello", "Hello"] });
});

test("a changed connector reaches the projects in use, and starts in no other", async () => {
  const [garden, barn] = [named("garden"), named("barn")];
  // Only garden gets the request, and it reuses the name "notes". Barn must still greet with "Good
  // day", while "mail" keeps "Hello" in both.
  await app.server(`POST /workspace/${garden.id}/mcp`, connector("notes", "Good day"));
  for (const project of [garden, barn]) {
    assert.match(await ask(project, 'call notes_say_hello with {"name": "Ada"}'), /Good day Ada/);
  }
  const both = ["Good day", "Hello"];
  await untilRunning({ garden: both, barn: both });
});
