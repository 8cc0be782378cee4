/*
 * Drives the chat routes over HTTP against two kinds of engine. The fixture engine keeps real
 * sessions and runs a model that the test supplies, which suits creating, reading, moving and
 * deleting chats. The recording engine gives canned answers and notes each request, which suits
 * checking what is asked of the engine and how malformed or failed answers are reported. Tests
 * that wait for a chat to finish open the event stream before they start the work, since the event
 * could otherwise pass unseen.
 */
import assert from "node:assert/strict";
import { mkdir, rename } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import {
  credentials,
  type Model,
  startTestEngine,
} from "../../../../stand-ins/engine/src/fixture-engine.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { runProjectServer } from "./testing/project-server.ts";

/** A server whose projects share an engine. Routes are called for the first project. */
async function start(t: TestContext, model: Model = () => ({ text: "It is done." })) {
  const engine = await startTestEngine(t, model);
  const project = async (name: string) => {
    const folder = join(engine.root, name);
    await mkdir(folder);
    return folder;
  };
  const repository = await project("repository");
  // The `.git` folder makes the engine count this workspace as a different project from the
  // others, which the move test needs for its refusal.
  await mkdir(join(repository, ".git"));
  const server = await runProjectServer(t, {
    options: {
      workspaces: [engine.directory, await project("other"), repository],
      opencodeBaseUrl: engine.url,
      opencodeUsername: credentials.username,
      opencodePassword: credentials.password,
    },
  });
  // The order is that of the `workspaces` option. The first id is skipped because the server
  // already offers it as `id`.
  const [, other, withHistory] = server.config.workspaces.map(({ id }) => id);
  // A refused creation has no `item`, so its id is an empty string, and the caller can still look
  // at the status and body.
  const create = async (body: object) => {
    const answer = await server.write("POST sessions", body);
    return { ...answer, id: (answer.body["item"] as { id: string } | undefined)?.id ?? "" };
  };
  return { ...server, engine, other, withHistory, create };
}

test("a chat is created at work, read while the engine has it, and gone once deleted", async (t) => {
  const { engine, create, read, write } = await start(t);
  const events = await engine.events(t);
  const { status, body, id } = await create({ title: " Plan ", prompt: "Do it" });
  // 201 with `started` true: the chat was made and its prompt was sent.
  assert.deepEqual([status, body["started"]], [201, true]);
  await events.until("session.idle");

  // The title was sent as " Plan " and is stored without the spaces.
  const session = { id, title: "Plan", directory: engine.directory };
  const answer = { info: { role: "assistant" }, parts: [{ text: "It is done." }] };
  assert.partialDeepStrictEqual((await read("GET sessions")).body, { items: [session] });
  assert.partialDeepStrictEqual((await read(`GET sessions/${id}`)).body, { item: session });
  const { items } = (await read(`GET sessions/${id}/messages?limit=1`)).body;
  assert.partialDeepStrictEqual(items, [answer]);
  const snapshot = { session, messages: [answer], todos: [], status: { type: "idle" } };
  const shown = await read(`GET sessions/${id}/snapshot?limit=1`);
  assert.partialDeepStrictEqual(shown.body, { item: snapshot });

  assert.deepEqual((await write(`DELETE sessions/${id}`)).body, { ok: true });
  // The chat itself, its messages and its snapshot must each answer 404 with the same code. The
  // route is the assertion's message, so a failure names the one that differs.
  for (const route of ["", "/messages", "/snapshot"]) {
    const gone = await read(`GET sessions/${id}${route}`);
    assert.deepEqual([gone.status, gone.body["code"]], [404, "session_not_found"], route);
  }
  // A second deletion reaches the engine, which no longer has the chat. It comes back as a failed
  // engine request, not as the `session_not_found` of the reads.
  assert.equal((await write(`DELETE sessions/${id}`)).body["code"], "opencode_request_failed");
});

test("a chat needs a title, and neither it nor the prompt may be too long", async (t) => {
  const { create } = await start(t);
  // Exactly the longest title allowed. The spaces put around it in the first case don't count,
  // while one more letter in the third does.
  const title = "t".repeat(120);
  // A prompt of null or "" means that there is none, so the chat is made but not started. A prompt
  // of one space is an error, as is one of 100,001 characters.
  for (const [body, answer] of [
    [{ title: ` ${title} `, prompt: null }, { started: false }],
    [{ title, prompt: "" }, { started: false }],
    [{ title: `${title}t` }, { message: "title must be 120 characters or fewer" }],
    [{ title: " " }, { message: "title is required" }],
    [{ title, prompt: " " }, { message: "prompt must be a non-empty string" }],
    [
      { title, prompt: "p".repeat(100_001) },
      { message: "prompt must be 100000 characters or fewer" },
    ],
  ] as const) {
    assert.partialDeepStrictEqual((await create(body)).body, answer);
  }
});

test("the engine is asked for the chats that the client asks for, and held to its word", async (t) => {
  // Reassigned further down. The handler for "GET /session" reads it at each request, so one
  // engine can give several answers.
  let list: unknown = [{ id: "ses_1", color: "red" }];
  // The part lacks a `sessionID`. It is added for `ses_1` and left out for `ses_2`, which makes
  // the second chat's messages invalid.
  const file = { id: "prt_1", messageID: "msg_1", url: "data:application/pdf;base64,QUJD" };
  const info = { id: "msg_1", sessionID: "ses_1", role: "user" };
  const messages = [{ info, parts: [{ ...file, sessionID: "ses_1" }] }];
  // A function writes the response itself, and any other value is sent as the answer. There is no
  // entry for sending a prompt, which is why that request ends in a 404 below.
  const engine = await startRecordingEngine(t, {
    "GET /session": (response: ServerResponse) => response.end(JSON.stringify(list)),
    "GET /session/ses_1": (response: ServerResponse) => response.writeHead(400).end(),
    "GET /session/ses_1/message": messages,
    "GET /session/ses_2/message": [{ info, parts: [file] }],
    "DELETE /session/ses_1": (response: ServerResponse) => response.end("<html>"),
    "POST /session": { id: "ses_2" },
  });
  const { read, write } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  const query = "roots=yes&start=0&limit=300&withoutRuns=1";
  // The unknown field `color` comes through: validation doesn't strip what it doesn't know.
  assert.deepEqual((await read(`GET sessions?${query}`)).body, { items: list });
  const asked = engine.asked.map(({ request }) => request).filter((one) => one.includes("roots"));
  // `roots=yes` reaches the engine as `true`, a start of 0 is passed on and not dropped as empty,
  // and `withoutRuns` stays with the server.
  assert.deepEqual(asked, ["GET /session?roots=true&start=0&limit=300"]);
  // `withoutRuns=` is present but empty, which is refused and not read as absent. A limit must be
  // at least 1, while a start may be 0.
  for (const [bad, message] of [
    ["roots=maybe", "roots must be a boolean"],
    ["start=-1", "start must be a non-negative integer"],
    ["limit=0", "limit must be a positive integer"],
    ["withoutRuns=", "withoutRuns must be a boolean"],
  ]) {
    const refused = await read(`GET sessions?${bad}`);
    assert.partialDeepStrictEqual(refused.body, { code: "invalid_query", message });
  }

  // The engine's bare 400 is reported to the client as an invalid query.
  assert.equal((await read("GET sessions/ses_1")).body["code"], "invalid_query");
  assert.deepEqual((await read("GET sessions/ses_1/messages")).body, { items: messages });
  const broken = await read("GET sessions/ses_2/messages");
  assert.equal(broken.body["code"], "opencode_invalid_response");
  const undone = await write("DELETE sessions/ses_1");
  // The deletion was answered with text that isn't JSON, so it doesn't count as done.
  assert.equal(undone.body["code"], "opencode_invalid_response");
  // The session is created as `ses_2`, and then sending its prompt fails. The details name the
  // path of that second step.
  const unstarted = await write("POST sessions", { title: "Plan", prompt: "Do it" });
  const path = "/session/ses_2/prompt_async";
  assert.partialDeepStrictEqual(unstarted.body, {
    code: "opencode_request_failed",
    details: { status: 404, path },
  });
  // An id of the wrong type and a plain string are invalid, while null counts as an empty answer.
  // In each case the client sees a 502, since the fault lies with the engine.
  for (const [answer, code] of [
    [[{ id: 1 }], "opencode_invalid_response"],
    ["Starting", "opencode_invalid_response"],
    [null, "opencode_empty_response"],
  ] as const) {
    list = answer;
    const refused = await read("GET sessions");
    assert.deepEqual([refused.status, refused.body["code"]], [502, code]);
  }
  // With the engine gone, the connection itself fails, which has a code of its own.
  engine.stop();
  assert.equal((await read("GET sessions")).body["code"], "opencode_unreachable");
});

test("an idle chat moves to another project of its engine", async (t) => {
  // The model's answer hangs on this promise, so a chat with a prompt stays at work until the test
  // resolves it.
  const working = Promise.withResolvers<{ text: string }>();
  const { engine, config, other, withHistory, create, write, id } = await start(
    t,
    () => working.promise,
  );
  const { id: chat } = await create({ title: "Plan" });
  // Gives the error code of a refused move, or else the folder in which the chat now is, so that
  // one comparison covers either outcome.
  const move = async (destinationWorkspaceId: unknown, more = {}) => {
    const body = { destinationWorkspaceId, ...more };
    const answer = await write(`POST sessions/${chat}/move`, body);
    return answer.body["code"] ?? (answer.body["item"] as { directory: string }).directory;
  };
  // An undefined value disappears from the JSON body, so the first case is a missing field.
  for (const bad of [undefined, "", 7]) assert.equal(await move(bad), "invalid_payload");
  // The destination is valid here. The extra field alone causes the refusal.
  assert.equal(await move(other, { moveChanges: true }), "invalid_payload");
  assert.equal(await move("ws_none"), "workspace_not_found");
  assert.equal(await move(withHistory), "session_move_other_project");
  // A move to the project where the chat already is succeeds and changes nothing.
  assert.equal(await move(id), engine.directory);

  const events = await engine.events(t);
  // A second chat of the same project is set to work. The idle one can't move until it has
  // finished, and the advice points to the other chat.
  await create({ title: "Busy", prompt: "Do it" });
  const early = await write(`POST sessions/${chat}/move`, { destinationWorkspaceId: other });
  assert.partialDeepStrictEqual(early.body, {
    code: "session_busy",
    message: "Wait until the project's agents have finished before moving a chat.",
    details: { advice: "One of them may be waiting for your answer in another chat." },
  });
  working.resolve({ text: "Done." });
  await events.until("session.idle");

  const there = config.workspaces[1];
  assert.ok(there);
  // Renaming takes away the destination's folder while its workspace stays configured.
  await rename(there.path, `${there.path}-away`);
  assert.equal(await move(other), "move_unavailable");
  await rename(`${there.path}-away`, there.path);
  // A remote workspace and one with a different engine address can't receive the chat. The entry
  // is replaced in the running server's config, which takes effect at the next request.
  for (const elsewhere of [
    { workspaceType: "remote", baseUrl: engine.url },
    { baseUrl: "http://127.0.0.1:1" },
  ]) {
    config.workspaces[1] = { ...there, ...elsewhere };
    assert.equal(await move(other), "move_unavailable");
  }
  config.workspaces[1] = there;

  // Now the source folder is missing. That must not hold the chat back, unlike a missing
  // destination.
  await rename(engine.directory, `${engine.directory}-moved`);
  assert.equal(await move(other), there.path, "also when its project's folder has moved");
  // The same request again: it still names the first project as the source, and the chat has left
  // it.
  assert.equal(await move(other), "session_not_found", "it is no longer the first project's");
});

test("the engine reads changed settings before a chat begins at work", async (t) => {
  const engine = await startRecordingEngine(t, { "POST /session": { id: "ses_1" } });
  const { write } = await runProjectServer(t, { options: { opencodeBaseUrl: engine.baseUrl } });
  const content = "---\nname: tea\ndescription: Tea\n---\nSteep it.\n";
  // Adding a skill changes what the engine must read, which is what makes the dispose request
  // below necessary.
  assert.equal((await write("POST skills", { name: "tea", content })).status, 200);
  await write("POST sessions", { title: "Plan", prompt: "Do it" });
  const asked = engine.asked.map(({ request }) => request.split("?")[0]);
  // Keeps the dispose and the creation, and leaves out requests such as the sending of the prompt,
  // whose path doesn't end in "session". Their order is the point: the dispose comes first.
  const writes = asked.filter((request) => /dispose|session$/.test(request ?? ""));
  assert.deepEqual(writes, ["POST /instance/dispose", "POST /session"]);
});
