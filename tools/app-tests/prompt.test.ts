// What the model is told, read from the requests that the gateway sent to it.
import assert from "node:assert/strict";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import {
  PROMPT_SECTIONS,
  SECTION_NAMES,
} from "../../apps/server/src/agent/prompts/section-texts.ts";
import { startApp } from "./start-app.ts";

/**
 * The gateway is given this folder through the environment and leaves the bodies of its model
 * requests there, where nextPrompt reads them.
 */
const bodies = await mkdtemp(join(tmpdir(), "model-bodies-"));
const app = await startApp({ holdDialogs: true, env: { OMBRELAY_EVAL_MODEL_BODIES: bodies } });
after(() => rm(bodies, { recursive: true, force: true }));

type Workspaces = { items: { id: string; path: string }[] };
const { items } = await app.server<Workspaces>("GET /workspaces");
const { id } = items.find(({ path }) => path === app.project)!;
const reloadEngine = () => app.server(`POST /workspace/${id}/engine/reload`);

/** Sends a message, and returns the system prompt of that turn with the sections that it holds. */
async function nextPrompt() {
  // Emptied before each turn, so that a file found afterwards can only belong to this turn. The
  // folder itself goes too, and has to be made anew by whoever writes the next body.
  await rm(bodies, { recursive: true, force: true });
  await app.ask("hello");
  const file = (await readdir(bodies)).find((name) => name.endsWith("-ombrelay.json"))!;
  const { messages } = JSON.parse(await readFile(join(bodies, file), "utf8"));
  const text = (messages as { role: string; content: string }[])
    .filter(({ role }) => role === "system")
    .map(({ content }) => content)
    .join("\n");
  // A placeholder such as {{name}} that is still in the text was never filled in.
  assert.doesNotMatch(text, /\{\{\w+\}\}/);
  // A section counts as present when each fixed piece of its template occurs in the prompt. A
  // template like "Use {{tool}} now." is split into "Use " and " now.", so the value that was
  // filled in doesn't matter here. Tests that care about a value look for it in the text.
  const sections = SECTION_NAMES.filter((name) =>
    PROMPT_SECTIONS[name].split(/\{\{\w+\}\}/).every((piece) => text.includes(piece.trim())),
  );
  return { text, sections: new Set<string>(sections) };
}

/** A turn waits only briefly for the rail's state, so on a busy machine it may take a second one. */
async function promptWith(routing: string) {
  // Each try is a further "hello" in the same chat. The fifth prompt is returned even without the
  // section, so that the caller's assertion fails and shows what was there instead.
  for (let tries = 1; ; tries += 1) {
    const prompt = await nextPrompt();
    if (prompt.sections.has(routing) || tries === 5) return prompt;
  }
}

/**
 * The comparison with this set is exact but ignores order: a missing section fails the test, and
 * so does an unexpected one.
 */
const always = (...others: string[]) =>
  new Set([
    ...["core", "reply-language", "agent-surface", "browser", "capabilities-knowledge"],
    ...["artifacts", "artifacts-publish", ...others],
  ]);

test("a project's chat is told of its other folders, the organisation's services and the language", async () => {
  await app.newChat();
  const usual = ["refused-folder-project", "cloud-connection"];
  const first = await promptWith("cloud-connection");
  assert.deepEqual(first.sections, always(...usual, "reply-language-unchosen"));

  const other = join(app.home, "Seeds");
  await mkdir(other);
  await app.server(`PATCH /workspaces/${id}/folders`, { extraFolders: [other] });
  await app.server("PUT /app/locale", { locale: "sv" });
  // Both changes are made before the reload, and the next turn after it. The chat stays the same,
  // so its prompt must follow the new settings and not those of its first turn.
  await reloadEngine();
  const { text, sections } = await promptWith("cloud-connection");
  assert.deepEqual(sections, always(...usual, "reply-language-chosen", "project-folders"));
  assert.ok(text.includes(`- "${other}"`) && text.includes("Reply in Swedish"));
});

test("the agent is told why the organisation's services are missing", async () => {
  // Until the window has connected them, it would undo what follows.
  await app.newChat();
  await promptWith("cloud-connection");
  const rail = `/workspace/${id}/mcp/brivane-cloud`;
  // The steps build on each other: the connection is first switched off, then removed.
  for (const [route, body, routing] of [
    [`POST ${rail}/enabled`, { enabled: false }, "connect-disabled"],
    [`DELETE ${rail}`, undefined, "connect-sign-in"],
  ] as const) {
    await app.server(route, body);
    const told = [...(await promptWith(routing)).sections];
    // The pattern also matches "cloud-connection", so that section must have gone when the other
    // takes its place. The names keep the order of SECTION_NAMES, which the expected list has to
    // follow.
    assert.deepEqual(
      told.filter((name) => /connect|discovery/.test(name)),
      [routing, "extension-discovery"],
    );
  }
});

test("a chat without a project is told of its added folder, where its sub-agent may print", async () => {
  const folder = join(app.home, "Documents", "Reports");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "harvest.html"), "<h1>Harvest</h1>");
  await app.button("New chat without a project").click();
  await app.button("Add folder").click();
  await app.control.answer((await app.control.nextShown("picker")).id, { paths: [folder] });
  // This button appears once the folder has been added; only then is the prompt worth reading.
  await app.button("Remove Reports").waitFor();

  // A single turn is enough here, as the folder sections don't wait for the rail's state.
  const { text, sections } = await nextPrompt();
  assert.deepEqual(
    [...sections].filter((name) => name.includes("folder")),
    ["refused-folder-chat", "added-folders"],
  );
  assert.ok(text.includes(`- "${folder}"`));

  // This command travels as a string inside the JSON of the outer call. Encoding each level with
  // JSON.stringify keeps quotes and backslashes in the path intact.
  const prompt = `call pdf with ${JSON.stringify({ html: join(folder, "harvest.html") })}`;
  const task = { agent: "general", description: "Print", prompt };
  assert.match(await app.ask(`call task with ${JSON.stringify(task)}`), /Made the PDF/);
  assert.deepEqual(await readdir(folder), ["harvest.html", "harvest.pdf"]);
});
