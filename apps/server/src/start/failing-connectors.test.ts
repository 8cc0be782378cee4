// Connectors that end, fail or stay silent, from the member's message to the stand-in engine.
import assert from "node:assert/strict";
import { mkdtemp, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { MODEL, startRailServer } from "../features/rail/testing/rail-server.ts";

const server = await startRailServer();
after(server.stop);
const { ask, home } = server;
await server.reconcile();

/** It notes each start, and behaves as the file "mood" beside it says. */
const program = join(home, "connector.mjs");
await writeFile(
  program,
  `import { appendFileSync, readFileSync } from "node:fs";
  import { createInterface } from "node:readline";
  const [, , name] = process.argv;
  const mood = readFileSync(${JSON.stringify(home)} + "/mood-of-" + name, "utf8");
  appendFileSync(${JSON.stringify(home)} + "/starts-of-" + name, mood + "\\n");
  if (mood === "broken") process.exit(1);
  createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    if (mood === "silent" || id === undefined) return;
    if (params?.name === "end") process.exit(1);
    const result = {
      initialize: { protocolVersion: "2025-06-18", serverInfo: { name, version: "1" }, capabilities: { tools: {} } },
      "tools/list": { tools: ["end", "greet"].map((tool) => ({ name: tool, inputSchema: { type: "object" } })) },
      "tools/call": { content: [{ type: "text", text: "Hello from " + name }] },
    }[method];
    console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  });`,
);
const setMood = (name: string, mood: string) => writeFile(join(home, `mood-of-${name}`), mood);
const startsOf = async (name: string) =>
  (await readFile(join(home, `starts-of-${name}`), "utf8")).trim().split("\n");

async function add(name: string, mood: string) {
  await setMood(name, mood);
  const command = [process.execPath, program, name];
  const config = { type: "local", command, timeout: 20_000 };
  await ask("POST ~/mcp", { name, config });
}

const model = { providerID: MODEL.provider, modelID: MODEL.model };
/** The agent's reply in a new chat, by default in the first project. */
async function say(text: string, { url, id }: { url?: string; id?: string } = {}) {
  const project = id ? `/workspace/${id}` : "~";
  const title = { title: "Trial" };
  const { item } = await ask<{ item: { id: string } }>(`POST ${project}/sessions`, title, url);
  const answer = await ask<{ parts: { text?: string }[] }>(
    `POST ${project}/opencode/session/${item.id}/message`,
    { model, parts: [{ type: "text", text }] },
    url,
  );
  return answer.parts.at(-1)?.text ?? "";
}

test("a connector that ended during a call is there again at the next message", async () => {
  await add("notes", "well");
  for (const tool of ["end", "greet"]) {
    await ask(`PUT /app/mcp-servers/notes/tools/${tool}`, { setting: "always_allow" });
  }
  assert.match(await say("call notes_greet with {}"), /Hello from notes/);
  await say("call notes_end with {}");
  assert.match(await say("call notes_greet with {}"), /Hello from notes/);
});

test("a broken connector isn't started for each message, and is found once it works", async (t) => {
  await add("mail", "broken");
  await ask("PUT /app/mcp-servers/mail/tools/greet", { setting: "always_allow" });
  await say("hello");
  const before = await startsOf("mail");
  await setMood("mail", "well");
  assert.match(await say("call mail_greet with {}"), /no tool named mail_greet/);
  assert.deepEqual(await startsOf("mail"), before);

  const now = performance.now.bind(performance);
  t.mock.method(performance, "now", () => now() + 60_000);
  assert.match(await say("call mail_greet with {}"), /Hello from mail/);
});

test("after a start, a silent connector holds up no project's messages", async () => {
  await add("silent", "silent");
  const { url } = await server.startAgain();
  const barn = await mkdtemp(join(home, "barn-"));
  await ask("POST /workspaces/local", { folderPath: barn }, url);
  const { items } = await ask<{ items: { id: string }[] }>("GET /workspaces", undefined, url);
  assert.equal(items.length, 2);
  for (const { id } of items) {
    assert.match(await say("call notes_greet with {}", { url, id }), /Hello from notes/);
    // The engine gives it up after a while, which is longer than the message may take.
    const states = await ask<Record<string, object>>(`GET /w/${id}/opencode/mcp`, undefined, url);
    assert.deepEqual(states["silent"], { status: "connecting" });
  }
});
