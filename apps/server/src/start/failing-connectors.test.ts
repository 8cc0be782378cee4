// Connectors that end, fail or stay silent, from the member's message to the stand-in engine.
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { after, test } from "node:test";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { patient } from "desktop-stand-in";
import { createMcpTries } from "../core/engine-client/mcp-tries.ts";
import { MODEL, startRailServer, until } from "../features/rail/testing/rail-server.ts";

/**
 * One server serves the whole file, so what a test adds stays for the later ones. The last test
 * calls the connector "notes" from the first, and the order of the tests matters.
 */
const server = await startRailServer();
after(server.stop);
const { ask, cloud, home } = server;
// On a busy machine a connector takes longer to start than the app waits for it.
server.server.config.mcpTries = createMcpTries(patient(5000));
await server.reconcile();

/**
 * Used in two ways: the remote service below calls it, and its source text is pasted into the
 * connector program. It may therefore use nothing but its parameters and what JavaScript itself
 * provides. A method other than the two named here counts as a tool call and gets the greeting.
 */
function resultOf(method: unknown, name: string) {
  if (method === "initialize") {
    const serverInfo = { name, version: "1" };
    return { protocolVersion: "2025-06-18", serverInfo, capabilities: { tools: {} } };
  }
  const inputSchema = { type: "object" };
  return method === "tools/list"
    ? { tools: ["end", "greet"].map((tool) => ({ name: tool, inputSchema })) }
    : { content: [{ type: "text", text: `Hello from ${name}` }] };
}

/** It notes each start, and behaves as the file "mood" beside it says. */
const program = join(home, "connector.mjs");
// The mood is read once, at the start, so a running connector doesn't turn silent or broken later.
// "installing" is the exception: it is read again every 20 ms, and the program answers once the
// file says something else. The start is noted before a broken one exits, so failed starts count
// too. Any other mood, such as "well", answers normally.
await writeFile(
  program,
  `import { appendFileSync, readFileSync } from "node:fs";
  import { createInterface } from "node:readline";
  const [, , name] = process.argv;
  const moodNow = () => readFileSync(${JSON.stringify(home)} + "/mood-of-" + name, "utf8");
  const mood = moodNow();
  appendFileSync(${JSON.stringify(home)} + "/starts-of-" + name, mood + "\\n");
  if (mood === "broken") process.exit(1);
  while (moodNow() === "installing") await new Promise((done) => setTimeout(done, 20));
  createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    if (mood === "silent" || id === undefined) return;
    if (params?.name === "end") process.exit(1);
    console.log(JSON.stringify({ jsonrpc: "2.0", id, result: resultOf(method, name) }));
  });
  ${resultOf}`,
);
const setMood = (name: string, mood: string) => writeFile(join(home, `mood-of-${name}`), mood);
/**
 * One entry for each start, holding the mood at that moment. It rejects if the connector was never
 * started, because the file doesn't exist then.
 */
const startsOf = async (name: string) =>
  (await readFile(join(home, `starts-of-${name}`), "utf8")).trim().split("\n");

async function add(name: string, mood: string, runner = process.execPath) {
  // Must come before the connector is registered, since the program reads this file as soon as it
  // starts and would crash without it.
  await setMood(name, mood);
  const command = [runner, program, name];
  const config = { type: "local", command, timeout: patient(20_000) };
  await ask("POST ~/mcp", { name, config });
}

/** As the window does, which asks for a reload after each change. */
async function allow(connector: string, tool = "greet") {
  await ask(`PUT /app/mcp-servers/${connector}/tools/${tool}`, { setting: "always_allow" });
  await ask("POST ~/engine/reload");
}

const model = { providerID: MODEL.provider, modelID: MODEL.model };
/** The agent's reply in a new chat, by default in the first project. */
async function say(words: string, { url, id }: { url?: string; id?: string } = {}) {
  const project = id ? `/workspace/${id}` : "~";
  const title = { title: "Trial" };
  const { item } = await ask<{ item: { id: string } }>(`POST ${project}/sessions`, title, url);
  const answer = await ask<{ parts: { text?: string }[] }>(
    `POST ${project}/opencode/session/${item.id}/message`,
    { model, parts: [{ type: "text", text: words }] },
    url,
  );
  // Only the last part counts, as earlier ones can belong to the tool calls. A server that was
  // started again has another address, which is why callers can pass the url.
  return answer.parts.at(-1)?.text ?? "";
}

test("a connector that ended during a call is there again at the next message", async () => {
  await add("notes", "well");
  for (const tool of ["end", "greet"]) await allow("notes", tool);
  assert.match(await say("call notes_greet with {}"), /Hello from notes/);
  // The program exits without a reply to this call, so what the agent says here isn't checked.
  // What matters is that the next message finds the connector running again.
  await say("call notes_end with {}");
  assert.match(await say("call notes_greet with {}"), /Hello from notes/);
});

test("a tool that is always allowed runs unasked in each project, and no connector loses what it has open", async () => {
  await add("diary", "well");
  const barn = await mkdtemp(join(home, "barn-"));
  const added = await ask<{ activeId: string }>("POST /workspaces/local", { folderPath: barn });
  const { items } = await ask<{ items: { id: string }[] }>("GET /workspaces");
  // Each project gets a message before the starts are counted, so that a start which a project's
  // first message causes is already in the list. After that, a new entry can only come from the
  // change of the setting.
  for (const project of items) await say("hello", project);
  const before = await startsOf("diary");
  await allow("diary");
  for (const project of items) {
    assert.match(await say("call diary_greet with {}", project), /Hello from diary/);
  }
  assert.deepEqual(await startsOf("diary"), before);

  // Coming back from "blocked" is different from the first permission above: here the connector is
  // started anew, which the longer list of starts shows.
  await ask("PUT /app/mcp-servers/diary/tools/greet", { setting: "blocked" });
  await allow("diary");
  assert.match(await say("call diary_greet with {}"), /Hello from diary/);
  assert.ok((await startsOf("diary")).length > before.length);
  // The last test counts the projects and expects two, so this one has to go again.
  await ask(`DELETE /workspaces/${added.activeId}`);
});

test("a connector that npx installs is left alone by messages and reloads, and the agent has it afterwards", async () => {
  // Node under the name npx: the command looks like an installation by npx, yet it runs the
  // program above and downloads nothing.
  const npx = join(home, "npx");
  await symlink(process.execPath, npx);
  await add("plants", "installing", npx);
  await allow("plants");
  assert.match(await say("call plants_greet with {}"), /no tool named plants_greet/);
  type States = Record<string, { status: string; error?: string }>;
  const state = async () => (await ask<States>("GET ~/opencode/mcp"))["plants"];
  assert.match((await state())?.error ?? "", /still being installed/);
  // The reload in allow and the message have both passed by now, and there is still the one start.
  // Had either ended the process, a second entry would follow.
  assert.deepEqual(await startsOf("plants"), ["installing"]);

  await setMood("plants", "well");
  await until(async () => (await state())?.status === "connected");
  assert.match(await say("call plants_greet with {}"), /Hello from plants/);
  // The process that waited goes on once the mood changes, but its entry still reads "installing".
  // Later starts would be noted as "well", so only the entries from the installation are counted.
  assert.equal((await startsOf("plants")).filter((mood) => mood === "installing").length, 1);
});

test("a broken connector isn't started for each message, and is found once it works", async (t) => {
  const moveClock = holdSteadyClock(t);
  await add("mail", "broken");
  await allow("mail");
  await say("hello");
  // Taken after the reload and a first message, so it holds the failed starts up to here. The
  // connector would work from the next line on, but while the clock stands still the message must
  // neither start it nor find its tool.
  const before = await startsOf("mail");
  await setMood("mail", "well");
  assert.match(await say("call mail_greet with {}"), /no tool named mail_greet/);
  assert.deepEqual(await startsOf("mail"), before);

  moveClock(10_000);
  assert.match(await say("call mail_greet with {}"), /Hello from mail/);
});

test("the organisation's rail, lost at a reload, is back at a message once the cloud can be reached", async (t) => {
  const moveClock = holdSteadyClock(t);
  t.after(() => cloud.changeFaults(""));
  // Only requests to the rail's own path fail.
  cloud.changeFaults(`drop,only=${new URL(cloud.rail.url).pathname}`);
  await ask("PUT /app/locale", { locale: "sv" });
  await ask("POST ~/engine/reload");
  // The loss has to show before the fault is lifted. Otherwise the reload could still reach the
  // cloud, and nothing would be left to recover from.
  await until(async () => (await server.health()).engine.status === "failed");
  cloud.changeFaults("");
  moveClock(10_000);
  await say("hello");
  assert.equal((await server.health()).usable, true);
});

test("a remote connector that forgot the session, or signed the member out, is connected afresh, also after a new sign-in elsewhere", async (t) => {
  // What the service accepts at the moment. Giving one a new value makes the service forget the
  // session or sign the member out, without a restart.
  let [session, token] = ["first", "old"];
  const engineData = join(home, "machine", "engine", "data", "opencode");
  /** As the engine keeps a sign-in that was made in another project. */
  const signIn = async () => {
    // Writes the token that is valid at the time of the call, so a changed token needs another
    // call. It also reads the url, which is set only once the service listens.
    const tokens = { access_token: token, token_type: "Bearer" };
    const crm = { serverUrl: url, redirectUrl: url, client: { client_id: "plenvo" }, tokens };
    await mkdir(engineData, { recursive: true });
    await writeFile(join(engineData, "mcp-auth.json"), JSON.stringify({ crm }));
  };
  const service = createServer(async (request, response) => {
    const refuse = (status: number) => void response.writeHead(status).end();
    if (request.method !== "POST") return refuse(405);
    const { id, method } = fieldsOf(jsonIn(await text(request)));
    if (request.headers.authorization !== `Bearer ${token}`) return refuse(401);
    // An unknown session gets 404, except for "initialize", whose answer carries the current
    // session in its header. That is how a client gets from "first" to "second". The token is
    // checked earlier, so a wrong one gives 401 whatever the session.
    const isKnown = method === "initialize" || request.headers["mcp-session-id"] === session;
    if (!isKnown) return refuse(404);
    // A message without an id is a notification. It is accepted with 202 and no body, so the
    // helper's name doesn't fit here.
    if (id === undefined) return refuse(202);
    const headers = { "content-type": "application/json", "mcp-session-id": session };
    const result = resultOf(method, "crm");
    response.writeHead(200, headers).end(JSON.stringify({ jsonrpc: "2.0", id, result }));
  });
  await once(service.listen(0, "127.0.0.1"), "listening");
  t.after(() => service.close().closeAllConnections());
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}/mcp`;
  await signIn();
  await ask("POST ~/mcp", { name: "crm", config: { type: "remote", url } });
  await allow("crm");
  const greet = () => say("call crm_greet with {}");
  assert.match(await greet(), /Hello from crm/);

  // The engine still sends "first" and gets 404, so this message goes without the greeting. A
  // later one must succeed with nobody signing in or reloading.
  session = "second";
  assert.doesNotMatch(await greet(), /Hello/);
  await until(async () => /Hello from crm/.test(await greet()));
  token = "new";
  await greet();
  await until(async () => {
    const { crm } = await ask<{ crm: { status: string } }>("GET ~/opencode/mcp");
    return crm.status === "needs_auth";
  });
  assert.doesNotMatch(await greet(), /Hello/);
  // The file alone changes, as it would after a sign-in in another project. The next message has
  // to pick it up without a reload.
  await signIn();
  assert.match(await greet(), /Hello from crm/);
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
    // Still connecting after the reply has come, which shows that the message didn't wait for this
    // connector to succeed or fail.
    assert.deepEqual(states["silent"], { status: "connecting" });
  }
});
