// End-to-end tests of what members are promised about their folders: from the model's tool call
// through the engine and the guards back to the model.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import { patient } from "desktop-stand-in";
import { cloud } from "../agent/models/testing/signed-in-server.ts";
import { chatCopiesDir } from "../core/added-folders/read-record.ts";
import type { ArtifactsPort } from "../core/desktop-slots/artifacts-port.ts";
import {
  connectorNotReadyRefusal,
  keptRefusal,
  projectRefusal,
  removedFolderRefusal,
  unreadableRecordRefusal,
} from "../opencode-plugins/folder-guards/refusals.ts";
import { until } from "../testing/until.ts";
import type { EmbeddedServerHandle } from "./embedded.ts";

// Imported late: the build settings are read at import time, and by now point at the stand-in
// cloud.
const { ROOTS_ENV_NAMES, serverRoots } = await import("@ombrelay/foundation/layout/folder-layout");
const { closeRuntimeDatabasesUnder } = await import("../core/state/runtime-database.ts");
const { startEmbeddedServer } = await import("./embedded.ts");
const { createMcpTries } = await import("../core/engine-client/mcp-tries.ts");

const STAND_IN = new URL("../../../../stand-ins/engine/bin/opencode-stand-in.mjs", import.meta.url);
const CONNECTOR = new URL("../src/mcp/fixture-program.ts", STAND_IN);
/**
 * Stands only in B's notes. No test may put it into a prompt, because its absence from all that
 * the model was sent is what proves the promise.
 */
const SECRET = "the tulips are for Vera";

let home: string;
let roots: Roots;
let server: EmbeddedServerHandle;

before(async () => {
  // The system's temporary folder can itself be a link, as on macOS. Project paths and refusals
  // are compared as text, so the home must be the resolved path from the start.
  home = await realpath(await mkdtemp(join(tmpdir(), "folder-promise-")));
  // Cleared first, so that no root from the machine that runs the tests remains beside those set
  // below.
  for (const name of ROOTS_ENV_NAMES) delete process.env[name];
  Object.assign(process.env, {
    HOME: home,
    USERPROFILE: home,
    OMBRELAY_MACHINE_ROOT: inHome("machine"),
    OMBRELAY_CONTENT_ROOT: inHome("content"),
    // The engine's program runs on the Node that runs the test.
    PATH: [dirname(process.execPath), process.env["PATH"]].join(delimiter),
  });
  roots = serverRoots();
  for (const [folder, text] of [
    ["A", "water the beans"],
    ["B", SECRET],
    ["Reports", "the harvest was good"],
    [CHAT_FOLDER_NAME, ""],
  ] as const) {
    await mkdir(inHome(folder));
    await writeFile(inHome(folder, "notes.md"), text);
  }
  // A way out of A that looks like a path inside it. The type "junction" matters only on Windows,
  // where such a link needs no special rights.
  await symlink(inHome("B"), inHome("A", "link"), "junction");

  // Reports is left out on purpose: it is a plain folder that chats can add, not a project. The
  // order counts too, since a test below finds the chat folder as the third workspace.
  server = await startEmbeddedServer({
    workspaces: [inHome("A"), inHome("B"), inHome(CHAT_FOLDER_NAME)],
    port: 0,
    token: "T",
    hostToken: "H",
    approvalMode: "auto",
    logRequests: false,
    manageOpencode: true,
    opencodeBin: await engineThatKeepsPrompts(),
    brivaneAccessToken: async () => cloud.accessToken,
    artifacts: { memberKey: "M" } as ArtifactsPort,
  });
  // On a busy machine a connector takes longer to start than the app waits for it.
  server.config.mcpTries = createMcpTries(patient(5000));
  const models = { "zur-5.3-flash": { name: "Flash", tool_call: true } };
  await ask("PATCH /app/config", { ombrelay: { brivaneOrgId: cloud.organizationId } });
  await ask("PATCH /runtime-config/providers", { provider: { brivane: { models } } });
});
after(async () => {
  // The server is missing if the setup failed before it started. The order is needed: the engine
  // and the databases keep files in the home folder, which can be deleted only after they are
  // closed.
  await server?.stop();
  closeRuntimeDatabasesUnder(home);
  await rm(home, { recursive: true, maxRetries: 10 });
});

const inHome = (...names: string[]) => join(home, ...names);

/** The stand-in, with the bytes of each prompt written to the file "prompt". */
async function engineThatKeepsPrompts() {
  const program = inHome("engine.mjs");
  const script = `#!${process.execPath}
import { writeFileSync } from "node:fs";
import { Server } from "node:http";
const { emit } = Server.prototype;
Server.prototype.emit = function (name, request, ...rest) {
  if (name === "request" && request.url.endsWith("/message") && request.method === "POST") {
    const { push } = request;
    const pieces = [];
    request.push = (piece) => {
      if (piece) pieces.push(piece);
      else writeFileSync(${JSON.stringify(inHome("prompt"))}, Buffer.concat(pieces));
      return push.call(request, piece);
    };
  }
  return emit.call(this, name, request, ...rest);
};
await import(${JSON.stringify(fileURLToPath(STAND_IN))});`;
  await writeFile(program, script, { mode: 0o755 });
  return program;
}

/** Calls a route as the app's window. */
async function ask(route: string, body?: object | string) {
  const [method, path] = route.split(" ");
  // A body given as text is sent as it is, so that a test can decide about each byte.
  const answer = await fetch(server.url + path, {
    method,
    headers: {
      authorization: "Bearer T",
      "x-ombrelay-host-token": "H",
      "x-brivane-member": "M",
      "content-type": "application/json",
    },
    body: typeof body === "string" ? body : JSON.stringify(body),
    // A call that isn't refused may wait for the member for ever.
    signal: AbortSignal.timeout(patient(10_000)),
  });
  // The status isn't checked, because refusals arrive as JSON too and some tests look into them.
  return (await answer.json()) as Record<string, unknown>;
}

/**
 * Undefined for a folder that is no project, such as Reports.
 */
const idOf = (folder: string) =>
  server.config.workspaces.find(({ path }) => path === inHome(folder))?.id;

async function startChat(folder: string) {
  const { item } = await ask(`POST /workspace/${idOf(folder)}/sessions`, { title: "Notes" });
  return chatIn(folder, (item as { id: string }).id);
}

/** A chat of the folder: its routes, and what the model answers to the member's words. */
function chatIn(folder: string, chat: string) {
  // Fixed when the object is made. After a move to another project, the same chat needs a new
  // object for that project's routes.
  const id = idOf(folder);
  const prompt = async (body: object | string) => {
    const { parts } = await ask(`POST /workspace/${id}/opencode/session/${chat}/message`, body);
    return (parts as { text?: string }[]).at(-1)?.text ?? "";
  };
  return {
    id: chat,
    prompt,
    say: (text: string) => prompt({ parts: [{ type: "text", text }] }),
    // Puts the chat's path in place of the first space. "POST /folders" becomes "POST
    // /workspace/ID/sessions/CHAT/folders", and "DELETE " with nothing after the space addresses
    // the chat itself.
    ask: (route: string, body?: object) =>
      ask(route.replace(" ", ` /workspace/${id}/sessions/${chat}`), body),
  };
}

/** The model repeats the first sentence of what it was told, without the tag. */
function assertTold(answer: string, refusal: string) {
  // Drops the first word, then everything after the first full stop that a space follows. "[tag]
  // Stay out. Ask first." leaves "Stay out."
  const sentence = refusal.replace(/^\S+ /, "").replace(/\. .*/, ".");
  assert.ok(answer.includes(sentence), `${answer}\ndoesn't hold\n${sentence}`);
}

/** All that the model API was sent. */
async function sentToModel() {
  const list = await fetch(`${cloud.page}requests`);
  const { requests } = (await list.json()) as { requests: { id: number; hasBody: boolean }[] };
  // Without the earliest requests, a search for something that must not have been sent would prove
  // nothing. An empty list fails here as well.
  assert.equal(requests[0]?.id, 1, "the cloud has forgotten the first ones");
  // This covers every test so far, not just the current chat, so a caller that wants its own
  // chat's text has to pick it out.
  const bodies = requests
    .filter(({ hasBody }) => hasBody)
    .map(async ({ id }) => (await fetch(`${cloud.page}requests/${id}/body`)).text());
  return (await Promise.all(bodies)).join("\n");
}

const inSubAgent = (prompt: string) =>
  `call task with ${JSON.stringify({ agent: "general", description: "Notes", prompt })}`;

test("a project's chat reads its own files, and no way leads to another project's", async () => {
  const { say } = await startChat("A");
  assert.match(await say("read notes.md"), /water the beans/);
  for (const words of [
    "read ../B/notes.md",
    "run cat ../B/notes.md",
    "read link/notes.md",
    inSubAgent("run cat link/notes.md"),
  ]) {
    // The refusal names B also for the path through the link, so the guard must have looked at
    // where the link leads and not at how the path is written.
    assertTold(await say(words), projectRefusal(inHome("B")));
  }
  // The first two checks show that the results of tool calls do appear in these requests. Only
  // then does the missing secret mean something.
  const sent = await sentToModel();
  assert.match(sent, /water the beans/);
  assert.ok(sent.includes(projectRefusal(inHome("B"))));
  assert.ok(!sent.includes(SECRET));
});

test("a folder added to a chat opens at once, closes at once, and is forgotten with the chat", async () => {
  const chat = await startChat(CHAT_FOLDER_NAME);
  // Kept for the comparison below: opening and closing a folder must take effect in the engine
  // that runs already, without a restart.
  const { pid } = server.managedOpencode ?? {};
  const folder = inHome("Reports");
  const file = join(folder, "notes.md");
  const record = join(roots.server.runtimeDir, "added-folders.json");

  await chat.ask("POST /folders", { path: folder });
  assert.match(await chat.say(`read ${file}`), /the harvest was good/);
  for (const words of [`run rm ${file}`, inSubAgent(`run rm ${file}`)]) {
    assertTold(await chat.say(words), keptRefusal(file, "gone"));
  }
  await chat.ask("DELETE /folders", { path: folder });
  for (const words of [`read ${file}`, inSubAgent(`run cat ${file}`)]) {
    assertTold(await chat.say(words), removedFolderRefusal(folder));
  }
  assert.equal(server.managedOpencode?.pid, pid);

  // Made by hand, as this chat has changed no file and so has no copies of its own. It gives the
  // deletion of the chat something to clear away.
  const copies = chatCopiesDir(roots.agent.copies, chat.id);
  await mkdir(copies, { recursive: true });
  // The chat is still in the record although its folder was removed, which is how the refusal
  // above can tell a removed folder from one that was never added.
  assert.match(await readFile(record, "utf8"), new RegExp(chat.id));
  // A reload ends the engine's event streams, so the server must have reconnected by now.
  await ask(`POST /workspace/${server.config.workspaces[2]?.id}/engine/reload`);
  await chat.ask("DELETE ");
  // The record is read right after this wait, with no wait of its own, so the chat's entry has to
  // be gone no later than its copies.
  await until(() => !existsSync(copies));
  assert.doesNotMatch(await readFile(record, "utf8"), new RegExp(chat.id));
});

test("a folder that is added while a sub-agent works opens for it without a question", async () => {
  const chat = await startChat(CHAT_FOLDER_NAME);
  const permissions = `/workspace/${idOf(CHAT_FOLDER_NAME)}/opencode/permission`;
  const file = inHome("Reports", "notes.md");
  // Not awaited: the sub-agent must be at work while the folder is added. Its first read lies
  // outside the chat's folders and leads to a question, which holds it there until the reply
  // below.
  const answer = chat.say(inSubAgent(`read /etc/hosts then read ${file}`));
  const asked = await until(async () => Object.values(await ask(`GET ${permissions}`))[0]);
  await chat.ask("POST /folders", { path: inHome("Reports") });
  // "once" covers the first read only. If the added folder led to a question too, nobody would
  // answer it and the message would run into its time limit.
  await ask(`POST ${permissions}/${(asked as { id: string }).id}/reply`, { reply: "once" });
  assert.match(await answer, /the harvest was good/);
});

test("a file in an added folder that was changed twice can be copied back from where the prompt says", async () => {
  const chat = await startChat(CHAT_FOLDER_NAME);
  const file = inHome("Reports", "plan.md");
  await writeFile(file, "first");
  await chat.ask("POST /folders", { path: inHome("Reports") });
  // Two changes by different ways, first the edit tool and then the shell. The copy must keep
  // "first", so the second change may not overwrite it with "second".
  await chat.say(`replace first with second in ${file}`);
  await chat.say(`run echo third > ${file}`);
  assert.equal(await readFile(file, "utf8"), "third\n");

  // The requests are searched as raw JSON, where a quote inside a text is written with a backslash
  // before it. The path therefore ends at the next quote or backslash. Other chats' prompts match
  // as well, hence the choice by chat id.
  const named = (await sentToModel()).matchAll(/the same relative path in \\"([^"\\]+)/g);
  const copies = [...named].map(([, folder]) => folder).find((folder) => folder?.includes(chat.id));
  await chat.say(`run cp '${copies}/plan.md' ${file}`);
  assert.equal(await readFile(file, "utf8"), "first");
});

test("a chat's added folders are closed while it is in a project, and open again when it returns", async () => {
  const chat = await startChat(CHAT_FOLDER_NAME);
  const file = inHome("Reports", "notes.md");
  // A is added too, so the chat then moves into a project that it had open as an added folder. Its
  // files must stay readable there, while Reports is closed.
  for (const folder of ["Reports", "A"]) await chat.ask("POST /folders", { path: inHome(folder) });
  await chat.ask("POST /move", { destinationWorkspaceId: idOf("A") });
  const moved = chatIn("A", chat.id);
  // The pattern hides the folder's name from a plain comparison of text, so the guard has to work
  // out what it matches.
  for (const words of [
    `run rm ${file}`,
    `run rm ${inHome("Rep*", "notes.md")}`,
    `write nothing to ${file}`,
    inSubAgent(`run rm ${file}`),
  ]) {
    assertTold(await moved.say(words), projectRefusal(inHome("Reports")));
  }
  assert.match(await moved.say("read notes.md"), /water the beans/);

  await moved.ask("POST /move", { destinationWorkspaceId: idOf(CHAT_FOLDER_NAME) });
  // The first object serves again, since its routes belong to the chat folder. The folder opens
  // without being added a second time, and its files are still protected from deletion.
  assert.match(await chat.say(`read ${file}`), /the harvest was good/);
  assertTold(await chat.say(`run rm ${file}`), keptRefusal(file, "gone"));
});

test("records broken by hand open nothing, and stay as they are", async () => {
  const chat = await startChat(CHAT_FOLDER_NAME);
  const [added, projects] = ["added-folders.json", "project-folders.json"].map((name) =>
    join(roots.server.runtimeDir, name),
  ) as [string, string];
  const folder = inHome("Reports");
  // Cut off in the middle, so it can't be parsed. It isn't restored at the end, so tests that add
  // folders have to come before this one.
  await writeFile(added, '{"chats": ');
  const { code, details } = await chat.ask("POST /folders", { path: folder });
  assert.deepEqual([code, details], ["added_folder_refused", { reason: "record_unreadable" }]);
  assertTold(await chat.say(`read ${folder}/notes.md`), unreadableRecordRefusal(folder));
  assert.equal(await readFile(added, "utf8"), '{"chats": ');

  // Put back at the end, because the tests that follow start chats in project A.
  const whole = await readFile(projects);
  await writeFile(projects, "{");
  const { say } = await startChat("A");
  assertTold(await say("read ../B/notes.md"), unreadableRecordRefusal(inHome("B")));
  assert.match(await say("read notes.md"), /water the beans/);
  await writeFile(projects, whole);
});

test("a prompt reaches the engine as it was sent, but for a file of the app's own", async () => {
  const { prompt } = await startChat("A");
  // Parsing and writing this again would lose the odd spaces, the order of the keys, the escaped
  // letter and the line break at the end. Any of these would make the comparison fail.
  const sent = '{ "parts" : [{"text":"read notes.md \\u00e9", "type":"text"}] }\n';
  await prompt(sent);
  assert.equal(await readFile(inHome("prompt"), "utf8"), sent);

  const { tokensFile } = roots.server;
  const text = { type: "text", text: "What is this?" };
  await prompt({ parts: [text, { type: "file", url: `file://${tokensFile}` }] });
  const sentence = `(${tokensFile} is in Brivane Plenvo's own folders, so it was not attached.)`;
  const { parts } = JSON.parse(await readFile(inHome("prompt"), "utf8"));
  // The sentence takes the place of the file, and the member's own text before it stays unchanged.
  assert.deepEqual(parts, [text, { type: "text", text: sentence, synthetic: true }]);
});

test("a new connector is used from the next message on, and not before the engine asks about its tools", async () => {
  const [first, second] = [await startChat("A"), await startChat("A")];
  const project = `/workspace/${idOf("A")}`;
  const greet = 'call greeter_say_hello with {"name": "Vera"}';
  /** Replies to the question that the words lead to, and returns what the model says then. */
  const answering = async (
    { say }: typeof first,
    words: string,
    meanwhile?: () => Promise<void>,
  ) => {
    let isAnswered = false;
    const answered = say(words).finally(() => (isAnswered = true));
    let asked: { id: string } | undefined;
    // Asks again until a question is there or the model has finished. Without the second
    // condition, words that lead to no question would keep this going for ever.
    while (!asked && !isAnswered)
      [asked] = Object.values(await ask(`GET ${project}/opencode/permission`)) as { id: string }[];
    // Runs while the question is still open, so the chat is sure to be waiting during it.
    await meanwhile?.();
    await ask(`POST ${project}/opencode/permission/${asked?.id}/reply`, { reply: "once" });
    return answered;
  };

  // A reload would cut off the chat that waits for the member.
  await answering(second, "read /etc/hosts", async () => {
    const command = [process.execPath, fileURLToPath(CONNECTOR)];
    await ask(`POST ${project}/mcp`, {
      name: "greeter",
      config: { type: "local", command, environment: { PORT: "1" } },
    });
    // The connector is registered by now, but the engine hasn't taken it up, so the model is told
    // that it isn't ready yet instead of getting a greeting.
    assertTold(await first.say(greet), connectorNotReadyRefusal("greeter"));
  });
  // By now the waiting chat has its reply, so the engine can take up the connector. Its tool isn't
  // allowed in advance, so this call leads to a question first.
  assert.match(await answering(first, greet), /Hello Vera/);
});
