// Scheduled runs from the route through the stand-in engine and its plugins to the model and the rail.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import type { RunAllowances, ScheduledRun } from "@ombrelay/types/scheduled-tasks";
import { eventsOf } from "../core/engine-client/event-stream.ts";
import { createMcpTries } from "../core/engine-client/mcp-tries.ts";
import { MODEL, startRailServer } from "../features/rail/testing/rail-server.ts";
import { until } from "../testing/until.ts";

/**
 * Uses rail, which is assigned only once startRailServer has returned, so it can be called by the
 * hooks below during a run but not while that server is still starting.
 */
async function mintUnattendedToken(unattended: RunAllowances) {
  const minted = await rail.askCloud("/v1/mcp/token", { scopes: [], unattended });
  return (minted as { token: string }).token;
}
/** As after a renewal of the member's sign-in. */
let isTokenEnded = false;
/**
 * One server serves the whole document's scheduled runs, so a test that changes the sign-in, the
 * organisation or the recorded cloud calls has to put them back or empty them for the next.
 */
const rail = await startRailServer({
  scheduledTaskHooks: {
    // While isTokenEnded is set, this hook hands out the word "ended" in place of a token. The
    // other hook mints a real one either way.
    renewMcpToken: async ({ allowances }) => ({
      ok: true,
      unattendedToken: isTokenEnded ? "ended" : await mintUnattendedToken(allowances),
    }),
    mintUnattendedToken,
  },
});
after(rail.stop);
const { ask, site, cloud, server } = rail;
const model = { providerID: MODEL.provider, modelID: MODEL.model };
await rail.reconcile();
await ask("POST ~/engine/reload");

/**
 * Creates a task and runs it by hand at once. The run comes back as it was when it began, so most
 * callers pass it to ended. Fields in more are spread last and win over the ones set here.
 */
async function start(prompt: string, more = {}) {
  const task = { name: "Task", prompt, folder: server.config.workspaces[0]?.id, model, ...more };
  const { item } = await ask<{ item: { id: string } }>("POST /scheduled-tasks", task);
  return (await ask<{ item: ScheduledRun }>(`POST /scheduled-tasks/${item.id}/run`)).item;
}
/**
 * Looks the run up by its task and takes the first item, so after another run of the same task it
 * gives that later run and not the one passed in.
 */
const newest = async ({ taskId }: ScheduledRun) =>
  (await ask<{ items: ScheduledRun[] }>(`GET /scheduled-tasks/${taskId}/runs`)).items[0]!;
/**
 * The condition gives false or the run itself, so until returns the ended run with its final
 * status.
 */
const ended = (run: ScheduledRun) =>
  until(() => newest(run).then((now) => now.endedAt !== null && now));
/**
 * Because ended looks at the task's newest run, the new run has to be listed by the time the allow
 * request returns. Otherwise the old run, which has an end already, would be taken for it.
 */
async function allowAndRunAgain(run: ScheduledRun) {
  await ask(`POST /scheduled-task-runs/${run.id}/allow`, { runAgain: true });
  return ended(run);
}
const listed = async (query: string) =>
  (await ask<{ items: { id: string }[] }>(`GET ~/sessions?${query}`)).items.map(({ id }) => id);

// A chat can be deleted through the engine's own route or through the server's, and the run has to
// learn of it both ways.
for (const chats of ["opencode/session", "sessions"]) {
  test(`a run's chat is in the sidebar only once continued, and the run outlives it: DELETE ${chats}`, async () => {
    const run = await ended(await start("write tea to list.txt"));
    assert.equal(run.status, "completed");
    assert.equal(await readFile(join(site, "list.txt"), "utf8"), "tea\n");
    // The unfiltered list must hold this chat alone, so these two tests need a server without
    // other chats: they come first, and each deletes its chat at the end.
    assert.deepEqual([await listed(""), await listed("withoutRuns=true")], [[run.sessionId], []]);
    const parts = [{ type: "text", text: "Thanks" }];
    // A message from the member makes the run's chat an ordinary one, which the filtered list then
    // shows.
    await ask(`POST ~/opencode/session/${run.sessionId}/message`, { model, parts });
    assert.deepEqual(await listed("withoutRuns=true"), [run.sessionId]);
    await ask(`DELETE ~/${chats}/${run.sessionId}`);
    assert.equal((await newest(run)).chatDeleted, true);
  });
}

test("a run waits for a connector that is slow to start, since nobody can ask again", async () => {
  const program = join(rail.home, "mail.mjs");
  // The program speaks JSON-RPC, one message a line, and holds each answer back for 500 ms. Its
  // start takes two answers in turn, initialize and tools/list, so the tool is known after a
  // second at the earliest. Notifications carry no id and get no answer.
  await writeFile(
    program,
    `import { createInterface } from "node:readline";
    const results = {
      initialize: { protocolVersion: "2025-06-18", serverInfo: { name: "mail", version: "1" }, capabilities: { tools: {} } },
      "tools/list": { tools: [{ name: "read", inputSchema: { type: "object" } }] },
      "tools/call": { content: [{ type: "text", text: "One new mail" }] },
    };
    createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method } = JSON.parse(line);
      const answer = () => console.log(JSON.stringify({ jsonrpc: "2.0", id, result: results[method] }));
      if (id !== undefined) setTimeout(answer, 500);
    });`,
  );
  server.config.mcpTries = createMcpTries(10);
  await ask("POST ~/mcp", {
    name: "mail",
    config: { type: "local", command: [process.execPath, program] },
  });
  // The run starts right after the reload, with no pause, so that it meets the connector while
  // that is still starting.
  await ask("POST ~/engine/reload");
  const run = await ended(await start("call mail_read with {}", { allowEverything: true }));
  const messages = await ask(`GET ~/opencode/session/${run.sessionId}/message`);
  // The prompt doesn't contain these words, so they can only have come from the connector's
  // answer.
  assert.match(JSON.stringify(messages), /One new mail/);
});

test("a sub-agent's request ends the run at once, and allowing it lets the next run complete", async () => {
  const prompt =
    'call execute_capability with {"name": "tickets.create", "body": {"title": "Tea"}}';
  // The outer call carries the inner one as text. JSON.stringify escapes the quotes of the inner
  // JSON, so that it reaches the sub-agent whole.
  const delegated = JSON.stringify({ agent: "general", description: "Ticket", prompt });
  const run = await ended(await start(`call task with ${delegated}`));
  const pattern = "tickets.create#connection:tickets";
  // The empty list shows that the call was held before it reached the cloud.
  assert.deepEqual(
    [run.status, run.needed?.patterns, cloud.rail.runs],
    ["needs_permission", [pattern], []],
  );
  assert.equal((await allowAndRunAgain(run)).status, "completed");
  // Allowing the request adds just this one pattern to the next token, and allowEverything stays
  // false. The splice also empties the record, which later tests expect to find empty.
  assert.deepEqual(cloud.rail.runs.splice(0), [
    {
      name: "tickets.create",
      body: { title: "Tea" },
      unattended: { allowEverything: false, capabilities: [pattern] },
    },
  ]);
});

/** The window's event stream, as the permission requests in it. */
async function watchRequests() {
  const closing = new AbortController();
  after(() => closing.abort());
  const headers = { authorization: "Bearer T", "x-brivane-member": "M" };
  // The fetch resolves once the server has answered with its headers, so the stream is open before
  // a test sends its first message.
  const { body } = await fetch(`${server.url}/opencode/global/event`, {
    headers,
    signal: closing.signal,
  });
  // The caller gets this same array, and it goes on growing while the stream is read. Tests wait
  // for a length or an index in it.
  const shown: { id: string; sessionID: string }[] = [];
  async function read() {
    for await (const data of eventsOf(body!)) {
      const { type, properties } = JSON.parse(data).payload;
      if (type === "permission.asked") shown.push(properties);
    }
  }
  // Reading goes on in the background until the stream is aborted. The abort rejects this promise,
  // which without the catch would be an unhandled rejection.
  read().catch(() => {});
  return shown;
}
const newChat = async () => (await ask<{ id: string }>("POST ~/opencode/session", {})).id;
/**
 * Resolves only when the chat's answer is complete. A message that will ask for permission must
 * therefore not be awaited before the request has been answered.
 */
const say = (chat: string, text: string) =>
  ask(`POST ~/opencode/session/${chat}/message`, { model, parts: [{ type: "text", text }] });

// The requests are counted through the whole test: 0 and 1 come from the first two chats, 2 from
// the run, 3 from the continued chat and 4 from the chat after the change.
test("what the member always allows is asked in no chat of the project again, helps no run, and is no answer of the next member", async () => {
  const folders = ["one", "two"].map((name) => join(rail.home, name));
  for (const folder of folders) {
    await mkdir(folder);
    await writeFile(join(folder, "a.txt"), "tea\n");
  }
  const [inOne, inTwo] = folders.map((folder) => `read ${join(folder, "a.txt")}`) as [
    string,
    string,
  ];
  const shown = await watchRequests();
  const chats = [await newChat(), await newChat()];
  const answers = chats.map((chat) => say(chat, inOne));
  // Both requests have to be open before one is answered. The single "always" must then settle the
  // other chat's request too, or the wait for both answers would not end.
  await until(() => shown.length === 2);
  await ask(`POST ~/opencode/permission/${shown[0]!.id}/reply`, { reply: "always" });
  await Promise.all(answers);
  assert.match(JSON.stringify(await say(await newChat(), inOne)), /tea/);
  assert.equal(shown.length, 2);

  // The folder is allowed in chats by now, yet the run still stops and names it as needed.
  const run = await ended(await start(inOne));
  assert.deepEqual([run.status, run.needed?.patterns], ["needs_permission", [`${folders[0]}/*`]]);
  assert.equal((await allowAndRunAgain(run)).status, "completed");

  const free = await ended(await start(inTwo, { allowEverything: true }));
  assert.equal(free.status, "completed");
  assert.equal(shown.length, 3, "only the run's open request was shown");
  // The run was allowed everything, but its chat asks again once the member writes in it.
  const continued = say(free.sessionId!, inTwo);
  const { id, sessionID } = await until(() => shown[3]);
  assert.equal(sessionID, free.sessionId);
  await ask(`POST ~/opencode/permission/${id}/reply`, { reply: "reject" });
  await continued;

  await server.organisationChanged();
  // Folder one was allowed for good before the change, and is asked about again after it. The
  // rejection lets the message end.
  const next = say(await newChat(), inOne);
  await until(() => shown[4]);
  await ask(`POST ~/opencode/permission/${shown[4]!.id}/reply`, { reply: "reject" });
  await next;
});

test("a chat at work stops when another organisation is chosen, which then sees nothing of it", async (t) => {
  // The new id is saved before the server is told of the change.
  const choose = async (brivaneOrgId: string) => {
    await ask("PATCH /app/config", { ombrelay: { brivaneOrgId } });
    await server.organisationChanged();
  };
  const { ombrelay } = await ask<{ ombrelay: { brivaneOrgId: string } }>("GET /app/config");
  t.after(() => choose(ombrelay.brivaneOrgId));
  const chat = await newChat();
  const answer = say(chat, "run `touch begun && sleep 60`");
  // The file shows that the command has begun. From then on its sleep keeps the chat busy far
  // longer than the test needs.
  await until(() => existsSync(join(site, "begun")));
  await choose(ombrelay.brivaneOrgId);
  const working = await ask<Record<string, { type: string }>>("GET ~/opencode/session/status");
  assert.equal(working[chat]?.type, "busy", "the same organisation ends nothing");
  // An unchanged count after the switch means that the model was not asked to carry on with what
  // the stopped command had left.
  const asked = cloud.requests.filter(({ path }) => path.endsWith("/chat/completions")).length;
  await choose("org-personal");
  await answer;
  const now = cloud.requests.filter(({ path }) => path.endsWith("/chat/completions")).length;
  assert.equal(now, asked);
});

test("once the member has left, their chats and goals stop, and nothing goes out as them", async (t) => {
  // The later tests need the member back on the shared server.
  t.after(() => rail.reconcile());
  const working = ["run `touch one && sleep 60`", "open a goal: run `touch two && sleep 60`"];
  const answers = working.map(async (words) => say(await newChat(), words));
  await until(() => ["one", "two"].every((name) => existsSync(join(site, name))));
  await server.memberLeft();
  // Both commands would sleep for a minute, so the answers come early only because the work was
  // stopped.
  await Promise.all(answers);
  const statuses = await ask<Record<string, { type: string }>>("GET ~/opencode/session/status");
  assert.ok(Object.values(statuses).every(({ type }) => type === "idle"));
  const { code } = await ask("POST /app/cloud-capability", { name: "tickets.list" });
  assert.equal(code, "rail_refused");
});

test("while a run goes, the member's call keeps the agent's token; Stop stops the run", async () => {
  const call = 'call execute_capability with {"name": "tickets.list"}';
  // The sleep keeps the run going after its capability call, so that the member's own call falls
  // within it.
  const run = await start(`${call}, then run \`sleep 60\``, { allowEverything: true });
  await until(() => cloud.rail.runs.length === 1);
  const { id } = await ask<{ id: string }>("POST ~/opencode/session", {});
  await ask(`POST ~/opencode/session/${id}/message`, {
    model,
    parts: [{ type: "text", text: call }],
  });
  // The run's call comes first and carries its allowances. The member's call has none, which shows
  // that it didn't pick up the run's token.
  assert.deepEqual(
    cloud.rail.runs.splice(0).map(({ unattended }) => unattended?.allowEverything),
    [true, undefined],
  );
  await ask(`POST ~/opencode/session/${run.sessionId}/abort`);
  assert.equal((await ended(run)).status, "stopped");
});

test("with everything allowed, a run still sends nothing to other people", async () => {
  const call = 'call execute_capability with {"name": "tickets.notify", "body": {"id": 1}}';
  const run = await ended(await start(call, { allowEverything: true }));
  // This permission is asked for even under allowEverything, and nothing has reached the cloud.
  assert.deepEqual([run.needed?.permission, cloud.rail.runs], ["execute_locked_capability", []]);
});

test("with everything allowed, an attached file runs only as it was when it was allowed", async () => {
  const { serverRoots } = await import("@ombrelay/foundation/layout/folder-layout");
  const { inboxDirsFor } = await import("../core/workspaces/chat-folders.ts");
  const [inbox = ""] = inboxDirsFor(serverRoots().agent.inbox, server.config.workspaces);
  await mkdir(inbox, { recursive: true });
  const path = join(inbox, "job.sh");
  await writeFile(path, "echo one\n");
  const prompt = `call run_attached_file with ${JSON.stringify({ path })}`;
  const run = await ended(await start(prompt, { allowEverything: true }));
  assert.equal(run.needed?.permission, "run_attached_file");
  assert.equal((await allowAndRunAgain(run)).status, "completed");
  // The path stays the same and only the contents change, from "echo one" to "echo two". The
  // allowance given above must no longer fit.
  await writeFile(path, "echo two\n");
  await ask(`POST /scheduled-task-runs/${run.id}/run-again`);
  assert.equal((await ended(run)).status, "needs_permission");
});

test("a task that opens a goal is completed after its last round", async () => {
  const run = await ended(
    await start("open a goal: write 1 to a.txt; write 2 to b.txt; write 3 to c.txt"),
  );
  assert.equal(run.status, "completed");
  assert.equal(await readFile(join(site, "c.txt"), "utf8"), "3\n");
  const messages = JSON.stringify(await ask(`GET ~/opencode/session/${run.sessionId}/message`));
  // The match gives every mention in order, so three rounds must appear once each, from 1 to 3. A
  // run that ended after the first round would fail here.
  assert.deepEqual(
    messages.match(/Goal round \d+/g),
    [1, 2, 3].map((round) => `Goal round ${round}`),
  );
  assert.match(messages, /I updated the goal/);
});

test("a run whose token has ended early gets another, and its call goes on", async (t) => {
  // From here renewal yields "ended", so a usable token can come only from mintUnattendedToken.
  isTokenEnded = true;
  t.after(() => {
    isTokenEnded = false;
  });
  // Counted from here, since earlier tests may have left calls in the record.
  const before = cloud.rail.runs.length;
  await ended(await start('call execute_capability with {"name": "tickets.list"}'));
  assert.equal(cloud.rail.runs.length, before + 1);
});
