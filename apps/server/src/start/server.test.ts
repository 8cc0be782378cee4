/*
 * Runs real servers and checks what they let through to the engine or the usage service when
 * something changes midway, such as a sign-out, a Stop or a new organisation. Each test starts its
 * own server with runServer and mostly puts a recording engine behind it, which keeps the requests
 * it gets in asked. Timing is steered with promises instead of pauses: the test learns that the
 * server has reached a certain point, acts, and then lets it go on. A message held back can't be
 * seen in the answer alone, so the final check is often on asked.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { type IncomingMessage, request as requestTo } from "node:http";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { json } from "node:stream/consumers";
import { test } from "node:test";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import { setBrivaneAccessTokenProvider } from "../core/desktop-slots/access-token.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { closeRuntimeDatabasesUnder } from "../core/state/runtime-database.ts";
import { runServer } from "../testing/running-server.ts";

test("commands of an older form are mended by the first request, and the engine hears of it", async (t) => {
  // Settled by the engine's side when the reload request comes in.
  const reloaded = Promise.withResolvers<void>();
  const { baseUrl } = await startRecordingEngine(t, {
    "POST /instance/dispose": () => reloaded.resolve(),
  });
  const { folder, config, ask } = await runServer(t, { options: { opencodeBaseUrl: baseUrl } });
  const command = join(folder, "content", "commands", "tidy.md");
  await mkdir(join(command, ".."), { recursive: true });
  // Written after the server has started, so it is the request below that finds the older form,
  // here the line "model: null".
  await writeFile(command, "---\nname: tidy\nmodel: null\n---\nTidy up.\n");
  // The engine never responds to the reload, and the request must not wait for it.
  await ask(`GET /workspace/${config.workspaces[0]?.id}/events`);
  await reloaded.promise;
  // The file is read as soon as the reload has arrived, so it must have been mended before the
  // engine was told.
  assert.doesNotMatch(await readFile(command, "utf8"), /model/);
});

test("scheduled tasks that can't be opened stop only themselves", async (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  t.mock.method(console, "error", () => {});
  const folder = await temporaryFolder(t);
  const database = new DatabaseSync(join(folder, "runtime.sqlite"));
  // The table has the right name but a single column of another name, so the scheduled tasks can't
  // work with it. It is made and closed before the server starts, in the folder that configPath
  // points to.
  database.exec("CREATE TABLE scheduled_task_runs (damaged)");
  database.close();
  const options = { configPath: join(folder, "server.json") };
  const { ask } = await runServer(t, { options });
  t.after(() => closeRuntimeDatabasesUnder(folder));
  assert.equal((await ask("GET /app/locale")).status, 200);
  // Only the tasks' own route fails, while the locale above is still answered.
  assert.equal((await ask("GET /scheduled-tasks")).status, 500);
  assert.match(String(warn.mock.calls[0]?.arguments[0]), /without the scheduled tasks/);
});

test("a message is sent even when its window closes while the engine starts again", async (t) => {
  const sent = Promise.withResolvers<void>();
  const prompt = "/session/ses_1/prompt_async";
  const { baseUrl, asked } = await startRecordingEngine(t, {
    [`POST ${prompt}`]: () => sent.resolve(),
  });
  const held = Promise.withResolvers<void>();
  let state: "running" | "restarting" = "running";
  // The server asks for this state before it sends a message on. The first time it asks while
  // "restarting", held tells the test that the message is now waiting.
  const managedEngineState = () => {
    if (state === "restarting") held.resolve();
    return state;
  };
  const { address, config, ask } = await runServer(t, {
    options: { opencodeBaseUrl: baseUrl },
    config: { managedEngineState },
  });
  // Set only after the start, so that held can't be resolved by anything the server asks while
  // starting.
  state = "restarting";
  const window = new AbortController();
  const body = '{"parts":[{"type":"text","text":"Water the beds"}]}';
  const message = fetch(`${address}/workspace/${config.workspaces[0]?.id}/opencode${prompt}`, {
    method: "POST",
    headers: { authorization: `Bearer ${config.token}` },
    body,
    signal: window.signal,
  });
  await held.promise;
  // The window's fetch rejects at once, but the server still holds the message.
  window.abort();
  await assert.rejects(message);
  await ask("GET /app/locale"); // by then the server knows that the window has gone
  state = "running";
  await sent.promise;
  // The engine must get the body unchanged, though its sender has gone before it was passed on.
  assert.equal(asked.find(({ request }) => request.endsWith(prompt))?.body, body);
});

test("a message that still waits for the engine is never sent after Stop, an undo, its chat's deletion, a sign-out, its project's removal or the server's end", async (t) => {
  const { baseUrl, asked } = await startRecordingEngine(t, {});
  const chat = "opencode/session/ses_1";
  const toChat = { path: `${chat}/prompt_async`, body: { parts: [] } };
  const toNewChat = { path: "sessions", body: { title: "Beds", prompt: "Water them" } };
  type Server = Awaited<ReturnType<typeof runServer>>;
  type Ending = (server: Server, id: string) => Promise<unknown>;
  // Each pair is a message and what ends it. A sign-out is tried twice, since a new chat with a
  // first prompt takes another route than a message to an existing chat.
  const ends: [typeof toChat | typeof toNewChat, Ending][] = [
    [toChat, ({ stop }) => stop()],
    [toChat, ({ ask }, id) => ask(`POST /workspace/${id}/${chat}/abort`)],
    [toChat, ({ ask }, id) => ask(`POST /workspace/${id}/${chat}/revert`)],
    [toChat, ({ ask }, id) => ask(`DELETE /workspace/${id}/${chat}`)],
    [toChat, ({ memberLeft }) => memberLeft()],
    [toNewChat, ({ memberLeft }) => memberLeft()],
    [toChat, ({ ask }, id) => ask(`DELETE /workspaces/${id}`, { as: "host" })],
  ];
  // Each ending gets a fresh server, because some of them stop it, sign the member out or remove
  // its project. The engine is shared, so one check after the loop covers them all.
  for (const [{ path, body }, end] of ends) {
    let state: "running" | "restarting" = "running";
    const held = Promise.withResolvers<void>();
    const managedEngineState = () => {
      if (state === "restarting") held.resolve();
      return state;
    };
    const server = await runServer(t, {
      options: { opencodeBaseUrl: baseUrl },
      config: { managedEngineState },
    });
    const { id } = server.config.workspaces[0]!;
    state = "restarting";
    // A server that ends may close the connection before it has answered.
    const message = server.ask(`POST /workspace/${id}/${path}`, { body }).catch(() => undefined);
    await held.promise;
    // Started but not yet awaited: an ending that has to reach the engine itself could wait until
    // the state is "running" again.
    const ending = end(server, id);
    // A dropped connection gives undefined and counts as stopped. Whether anything went out is
    // settled after the loop.
    assert.equal((await message)?.body.code ?? "message_stopped", "message_stopped");
    state = "running";
    await ending;
  }
  assert.ok(!asked.some(({ request }) => request.endsWith("prompt_async")));
});

test("Stop also ends a message whose attachment is still coming in", async (t) => {
  const { baseUrl, asked } = await startRecordingEngine(t, {});
  const { address, config, ask } = await runServer(t, { options: { opencodeBaseUrl: baseUrl } });
  const chat = `/workspace/${config.workspaces[0]?.id}/opencode/session/ses_1`;
  const waits = Promise.withResolvers<void>();
  // Being asked for the state shows that the server has taken up the message, although its body is
  // still incomplete.
  config.managedEngineState = () => {
    waits.resolve();
    return "running";
  };
  // Sent with node:http so that the body can be written in two halves. Together they make
  // {"parts":[]}, which is valid, so the message is refused for the Stop and not for its form.
  const message = requestTo(`${address}${chat}/prompt_async`, {
    method: "POST",
    headers: { authorization: `Bearer ${config.token}` },
  });
  // Listens before the body is sent, so that an early answer isn't missed.
  const answered = once(message, "response") as Promise<[IncomingMessage]>;
  message.write('{"parts":[');
  await waits.promise;
  await ask(`POST ${chat}/abort`);
  message.end("]}");
  const [answer] = await answered;
  assert.partialDeepStrictEqual(await json(answer), { code: "message_stopped" });
  assert.ok(!asked.some((one) => one.request.endsWith("prompt_async")));
});

test("a chat's work is stopped before the chat is deleted", async (t) => {
  const { baseUrl, asked } = await startRecordingEngine(t, {
    "DELETE /session/ses_1": true,
    "DELETE //session/ses_1": true,
  });
  const { ask, config } = await runServer(t, { options: { opencodeBaseUrl: baseUrl } });
  // The doubled slash must not let a deletion pass as some other request and skip the abort.
  for (const route of ["opencode/session/ses_1", "opencode//session/ses_1", "sessions/ses_1"]) {
    const { status } = await ask(`DELETE /workspace/${config.workspaces[0]?.id}/${route}`);
    assert.equal(status, 200, route);
    // The splice empties the record for the next route. Query and doubled slash are taken off, so
    // "DELETE //session/ses_1?x=1" becomes "DELETE /session/ses_1" and all three routes compare
    // alike.
    const toChat = asked.splice(0).map(({ request }) => request.split("?")[0]?.replace("//", "/"));
    assert.deepEqual(
      toChat.filter((request) => request?.includes("ses_1")),
      ["POST /session/ses_1/abort", "DELETE /session/ses_1"],
    );
  }
});

test("another organisation's reporting level holds as soon as it is chosen", async (t) => {
  let ceiling: TelemetryLevel = "performance";
  const { ask, organisationChanged } = await runServer(t, {
    telemetry: { readCeiling: async () => ceiling },
  });
  const level = async () => (await ask("GET /app/telemetry")).body["level"];
  assert.equal(await level(), "performance");
  // The level is read through the closure, so the change of organisation must have fetched it anew
  // by the time it resolves.
  ceiling = "off";
  await organisationChanged();
  assert.equal(await level(), "off");
});

test("a message sent right after another organisation was chosen waits for what that one allows", async (t) => {
  const prompt = "opencode/session/ses_1/prompt_async";
  // Stays open until the test resolves it, so the new organisation's rules are on their way but
  // not known.
  const rules = Promise.withResolvers<object>();
  const sent = Promise.withResolvers<void>();
  const { baseUrl } = await startRecordingEngine(t, {
    "POST /session/ses_1/prompt_async": () => sent.resolve(),
  });
  const server = await runServer(t, {
    options: { opencodeBaseUrl: baseUrl },
    artifactsPort: {
      capabilities: async () => ({ status: 200, json: { available: true } }),
      desktopConfig: () => rules.promise,
    },
  });
  const choice = { ombrelay: { brivaneOrgId: "org-strict" } };
  await server.ask("PATCH /app/config", { as: "window", body: choice });
  await server.organisationChanged();
  const { id } = server.config.workspaces[0]!;
  // The engine never answers it.
  server.ask(`POST /workspace/${id}/${prompt}`, { body: { parts: [] } }).catch(() => {});
  // Gives true if the message gets through within 200 ms, and undefined if the time runs out
  // first.
  const isSent = await firstOf(
    sent.promise.then(() => true),
    { ms: 200 },
  );
  assert.equal(isSent, undefined);
  rules.resolve({ telemetryLevel: "off", allowShellCommands: false });
  await sent.promise;
  // The rules that released the message are also the ones now in force.
  const { body } = await server.ask("GET /app/org-controls");
  assert.match(JSON.stringify(body), /turned off shell commands/);
});

test("what the app was used for is not sent once its member has left, or has stopped the reporting or the counting", async (t) => {
  t.mock.method(console, "warn", () => {});
  // The provider is set for the whole process and not for one server, so it is taken away again.
  t.after(() => setBrivaneAccessTokenProvider(null));
  type Step = (server: Awaited<ReturnType<typeof runServer>>) => Promise<unknown>;
  const switchOff: Step = ({ ask }) => ask("PUT /app/usage", { as: "window", body: { off: true } });
  // Reporting is on again at the end, yet nothing may be sent: what was gathered before the "off"
  // has to be dropped, not just held back.
  const stopReportingForAMoment: Step = async ({ ask }) => {
    for (const choice of ["off", null]) {
      await ask("PUT /app/telemetry", { as: "window", body: { choice } });
    }
  };
  // The first case changes nothing and sends one batch, which shows that the zeros in the others
  // come from their steps. The last one switches counting off while the token is being fetched, so
  // the choice must still count after that wait.
  const cases: { first?: Step; whileSignInIsRenewed?: Step; sent: number }[] = [
    { sent: 1 },
    { first: stopReportingForAMoment, sent: 0 },
    { first: ({ memberLeft }) => memberLeft(), sent: 0 },
    { whileSignInIsRenewed: switchOff, sent: 0 },
  ];
  for (const { first, whileSignInIsRenewed, sent } of cases) {
    // The recorder plays the usage service here, not the engine.
    const { baseUrl, asked } = await startRecordingEngine(t, { "POST /v1/usage": {} });
    const server = await runServer(t, {
      artifactsPort: {},
      telemetry: { target: { tesselApiUrl: baseUrl, environment: "staging" }, usage: {} },
    });
    const records = [{ kind: "rating", value: "down" }];
    await server.ask("POST /app/usage/records", { as: "window", body: { records } });
    await first?.(server);
    setBrivaneAccessTokenProvider(async () => {
      await whileSignInIsRenewed?.(server);
      return "token";
    });
    // Stopping sends what is still gathered, and asks the provider above for a token first. The
    // batches are counted after it has finished.
    await server.stop();
    const batches = asked.filter(({ request }) => request === "POST /v1/usage");
    assert.equal(batches.length, sent);
  }
});
