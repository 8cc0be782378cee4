// What belongs to the whole app reaches the agent in every project, whichever project it was changed in.
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import { startOAuthServer } from "../../stand-ins/engine/src/mcp/fixture-oauth-server.ts";
import { startApp } from "./start-app.ts";

/**
 * Makes each change once, through one project or the shell, and then asks the agent in all three
 * projects whether it arrived. Most tests do this with answers, which speaks to the server
 * directly, and everywhere, which holds each reply against one pattern. The app is shared, so
 * tests take back what would disturb the others. The program's path is resolved from this module,
 * so the working folder doesn't matter.
 */
const GREETER = fileURLToPath(
  import.meta.resolve("../../stand-ins/engine/src/mcp/fixture-program.ts"),
);
/**
 * Runs under the same Node as the tests, without relying on the PATH.
 */
const greeter = { type: "local", command: [process.execPath, GREETER] };
/**
 * Completed by a prefix: with "call notes_" it becomes call notes_say_hello with {"name": "Ada"}.
 */
const GREET = 'say_hello with {"name": "Ada"}';

const app = await startApp();
// A chat without a project has to exist before the list is read, because its folder is the third
// of the three workspaces below.
await app.button("New chat without a project").click();
await app.ask("hello");
const { items } = await app.server<{ items: { id: string; path: string }[] }>("GET /workspaces");
const folderOf = ({ path }: { path: string }) => path.split("/").at(-1) ?? "";
const projects = items.filter((one) =>
  ["garden", "diary", CHAT_FOLDER_NAME].includes(folderOf(one)),
);
/**
 * App-wide changes are sent through this one project, so success in the other two shows that they
 * spread.
 */
const first = `/workspace/${projects[0]?.id}`;
assert.equal(projects.length, 3);

/** What the agent says in each project, each time in a new chat. */
const answers = (words: string) =>
  Promise.all(
    projects.map(async ({ id }) => {
      // A new session each time, so that no earlier reply can colour the answer.
      const { item } = await app.server<{ item: { id: string } }>(
        `POST /workspace/${id}/sessions`,
        { title: "Trial" },
      );
      const { parts } = await app.server<{ parts: { text?: string }[] }>(
        `POST /workspace/${id}/opencode/session/${item.id}/message`,
        { parts: [{ type: "text", text: words }] },
      );
      // The closing text comes after any tool calls. If the last part has no text, the empty
      // string fails every pattern used here.
      return parts.at(-1)?.text ?? "";
    }),
  );

async function everywhere(words: string, expected: RegExp) {
  // Promise.all keeps the order of projects, whichever answers first, so the index finds the
  // project that belongs to a reply.
  for (const [at, said] of (await answers(words)).entries()) {
    assert.match(said, expected, `in ${folderOf(projects[at]!)}`);
  }
}

/**
 * Nobody presses a button in these chats, so a connector's tool must be allowed before it is
 * called. The setting uses the tool's own name, say.hello, though the agent calls it say_hello.
 */
const allow = (connector: string) =>
  app.server(`PUT /app/mcp-servers/${connector}/tools/say.hello`, { setting: "always_allow" });

test("a connector is added, switched and removed", async () => {
  // Shows that the tool is missing at first, so that the later greeting can only come from the new
  // connector.
  await everywhere(`call notes_${GREET}`, /offers me no tool/);
  await app.server(`POST ${first}/mcp`, { name: "notes", config: greeter });
  await allow("notes");
  await everywhere(`call notes_${GREET}`, /Hello Ada/);
  // Switching back on needs no second allow: the setting survives while the connector is off.
  for (const [enabled, expected] of [
    [false, /offers me no tool/],
    [true, /Hello Ada/],
  ] as const) {
    await app.server(`POST ${first}/mcp/notes/enabled`, { enabled });
    await everywhere(`call notes_${GREET}`, expected);
  }
  await app.server(`DELETE ${first}/mcp/notes`);
  await everywhere(`call notes_${GREET}`, /offers me no tool/);
});

test("the member signs out at a connector", async (t) => {
  const server = await startOAuthServer();
  t.after(server.stop);
  await app.server(`POST ${first}/mcp`, {
    name: "mail",
    config: { type: "remote", url: server.url },
  });
  // The sign-in runs in the first project only, and its output is the address to open.
  const signedIn = await app.invoke("opencodeMcpAuth", projects[0]!.path, "mail");
  assert.ok(signedIn.ok, signedIn.stderr);
  // As a browser does, which the provider leads back to the engine.
  assert.equal((await fetch(signedIn.stdout)).status, 200);
  await allow("mail");
  await everywhere(`call mail_${GREET}`, /Hello Ada/);
  // Removes only the sign-in. The connector stays configured, but without it the agent is offered
  // none of its tools.
  await app.server(`DELETE ${first}/mcp/mail/auth`);
  await everywhere(`call mail_${GREET}`, /offers me no tool/);
});

test("a plugin of the organisation brings a server, a command and a skill, and takes them with it", async () => {
  // Without a path the type serves as id and title: the server becomes "mcp", the skill
  // "skills/kit-tea/SKILL.md".
  const object = (objectType: string, path: string | null, rawSourceText: string) => ({
    configObjectId: path ?? objectType,
    configObject: {
      ...{ id: path ?? objectType, objectType, title: path ?? objectType },
      ...{ currentRelativePath: path, latestVersion: { id: "v1", rawSourceText } },
    },
  });
  const resolved = {
    plugin: { id: "kit", name: "Kit" },
    memberships: [
      object(
        "mcp",
        null,
        JSON.stringify({ mcpServers: { kit: { command: greeter.command[0], args: [GREETER] } } }),
      ),
      object(
        "skill",
        "skills/kit-tea/SKILL.md",
        "---\nname: kit-tea\ndescription: Tea\n---\nSteep it.\n",
      ),
    ],
  };
  await app.server(`POST ${first}/cloud-plugins`, { resolved });
  const { items: servers } = await app.server<{ items: { name: string }[] }>(`GET ${first}/mcp`);
  // The server may be stored under a longer name, so it is looked up by its ending and used as
  // found.
  const name = servers.find((one) => one.name.endsWith("kit"))?.name ?? "";
  await allow(name);
  await everywhere(`call ${name}_${GREET}`, /Hello Ada/);
  await everywhere('call skill with {"name": "kit-tea"}', /Steep it/);
  await app.server(`DELETE ${first}/cloud-plugins/kit`);
  await everywhere(`call ${name}_${GREET}`, /offers me no tool/);
  // Only the skill's text must be gone; how the agent words its failure is left open.
  assert.ok(
    (await answers('call skill with {"name": "kit-tea"}')).every((said) => !/Steep/.test(said)),
  );
});

test("a folder that the member adds to a project is read there unasked, and in no other", async () => {
  const letters = join(app.home, "Letters");
  await mkdir(letters);
  await writeFile(join(letters, "ada.txt"), "Dear Ada");
  const { id } = projects.find((one) => folderOf(one) === "diary")!;
  // Unlike the app-wide settings, extra folders belong to the one project in the address.
  await app.server(`PATCH /workspaces/${id}/folders`, { extraFolders: [letters] });
  const said = await answers(`read ${join(letters, "ada.txt")}`);
  // Pairs replies with projects by position. The exact list below fails if diary can't read the
  // file as well as if another project can.
  const readers = projects.filter((_, at) => said[at]?.includes("Dear Ada"));
  assert.deepEqual(readers.map(folderOf), ["diary"]);
});

test("once a project is removed, the agent in another one asks about its folder, as about any other", async () => {
  const id = await app.addProject(join(app.home, "Old house"));
  const file = join(app.home, "Old house", "stairs.txt");
  await writeFile(file, "17/29");
  // After this, every project's engine knows the folder as one of the member's projects.
  await app.server(`PATCH /workspaces/${id}/folders`, { extraFolders: [] });
  await app.button("garden").click();
  // ask returns by itself here: while the folder is a project, the agent is refused outright and
  // no question waits for the member.
  assert.match(await app.ask(`read "${file}"`), /outside this project's folders/);
  await app.server(`DELETE /workspaces/${id}`);
  // The same chat, without a restart, now gets a question instead of a refusal. The path is quoted
  // because the folder's name has a space.
  await app.say(`read "${file}"`);
  await app.button("Allow").click();
  assert.match(await app.answer(), /17\/29/);
});

test("the member's own instructions and a command, which the shell writes, reach every project's next message", async () => {
  await app.invoke("writeCustomInstructions", "Greet in verse.");
  const command = { name: "steep", template: "hello" };
  await app.invoke("opencodeCommandWrite", { scope: "global", command });
  // Any reply will do; this only makes each project send a message to the model.
  await everywhere("hello", /./);
  // The reply wouldn't reveal the instructions, so they are sought in what the model's API
  // received.
  const told = app.cloud.requests.filter(({ body }) => body.includes("in verse"));
  // At least one request for each project; a turn may send more than one.
  assert.ok(told.length >= projects.length, `${told.length} requests held them`);
  for (const { id } of projects) {
    const commands = await app.server<{ name: string }[]>(`GET /workspace/${id}/opencode/command`);
    assert.ok(commands.some(({ name }) => name === "steep"));
  }
});

test("an engine plugin, a command, a skill and the language are the same in all", async () => {
  const plugin = join(app.home, "greeting.ts");
  // Source text, not a function: it is set into the plugin's file, which the engine loads itself.
  const tool = `{ description: "Greets.", args: {}, execute: async () => "Good morning" }`;
  await writeFile(
    plugin,
    `export const greeting = async () => ({ tools: { greeting: ${tool} } });`,
  );
  await app.server(`POST ${first}/plugins`, { spec: plugin });
  await everywhere("call greeting with {}", /Good morning/);

  await app.server(`POST ${first}/skills`, {
    name: "tea",
    content: "---\nname: tea\ndescription: Tea\n---\nSteep for three minutes.\n",
  });
  await everywhere('call skill with {"name": "tea"}', /three minutes/);

  await app.server(`POST ${first}/commands`, { name: "brew", template: "hello" });
  await app.server("PUT /app/locale", { locale: "da" });
  await everywhere("hello", /./);
  for (const { id } of projects) {
    const commands = await app.server<{ name: string }[]>(`GET /workspace/${id}/opencode/command`);
    assert.ok(commands.some(({ name }) => name === "brew"));
    const { agent } = await app.server<{ agent: { ombrelay: { prompt: string } } }>(
      `GET /workspace/${id}/opencode/config`,
    );
    // The language reaches the agent as part of its prompt, so the prompt is read from each
    // project's own configuration.
    assert.match(agent.ombrelay.prompt, /Danish/);
  }
});
