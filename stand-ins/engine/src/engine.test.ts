/*
 * Tries the engine from outside, through its HTTP requests and its event stream, with a function
 * in the model's place. That function gets each request's messages and returns text, tool calls, a
 * refusal or a cut-off answer, so a test decides what the model says and can record what it was
 * told. Tests that follow a turn open the event stream before they begin it and then read up to an
 * event such as "session.idle". What was stored is checked afterwards through the messages and
 * tool states.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { type Model, startTestEngine } from "./fixture-engine.ts";

/** Makes the calls one model answer after another, and then says "Done." */
const modelThatCalls =
  (...calls: [string, object][]): Model =>
  ({ messages }) => {
    // The number of tool results in the conversation picks the next call, so nothing is remembered
    // between requests. With two calls, 0 results give the first, 1 gives the second, and 2 find
    // nothing and lead to "Done."
    const next = calls[messages.filter(({ role }) => role === "tool").length];
    return next ? { text: "Now this.", calls: [next] } : { text: "Done." };
  };

test("a message is answered with tools, and all of it is told as it happens", async (t) => {
  const poem = { filePath: "poem.txt", content: "words\n" };
  const engine = await startTestEngine(
    t,
    modelThatCalls(["write", poem], ["bash", { command: "cat poem.txt" }]),
  );
  const session = await engine.newSession();
  // Opened before the message is sent, so that the turn's first events aren't missed.
  const events = await engine.events(t);
  await engine.begin(session, "Write a poem.");
  const told = await events.until("session.idle");

  assert.equal(await readFile(join(engine.directory, "poem.txt"), "utf8"), "words\n");
  const statuses = told
    .filter(({ type }) => type === "message.part.updated")
    .map(({ properties }) => properties.part as { type: string; state?: { status: string } })
    .filter(({ type }) => type === "tool")
    .map(({ state }) => state?.status);
  const each = ["pending", "running", "completed"];
  // A part may be told again without a change of status, so repeats in a row are dropped: pending,
  // running, running, completed counts as three steps. Both calls must go through them in full,
  // one after the other.
  assert.deepEqual(
    statuses.filter((status, at) => status !== statuses[at - 1]),
    [...each, ...each],
  );
  const messages = await engine.messages(session);
  // The user's message gives false. Each tool call ends an answer of its own, and the closing text
  // makes the third.
  assert.deepEqual(
    messages.map(({ info }) => info.role === "assistant" && info.finish),
    [false, "tool_calls", "tool_calls", "stop"],
  );
  // The file ends in a line break, but the tool's output comes without it.
  assert.equal((await engine.toolStates(session))[1]?.output, "words");
});

test("a plugin's refusal keeps a tool from running, and the model reads why", async (t) => {
  const heard: unknown[] = [];
  const model = modelThatCalls(["read", { filePath: "secret.txt" }]);
  const engine = await startTestEngine(t, (request) => {
    // Keeps the tool results as the model receives them, which is what this test is about, rather
    // than what the engine stores.
    heard.push(...request.messages.filter(({ role }) => role === "tool"));
    return model(request);
  });
  await writeFile(join(engine.directory, "secret.txt"), "the secret");
  const plugin = `export const guard = async () => ({
    "tool.execute.before": (input, output) => {
      if (output.args.filePath === "secret.txt") throw new Error("This file stays closed.");
    },
  });`;
  const pluginFile = join(engine.root, "guard.mjs");
  await writeFile(pluginFile, plugin);
  const configFile = engine.environment.OPENCODE_CONFIG;
  const config = JSON.parse(await readFile(configFile, "utf8"));
  // The plugin is added when the engine has already been started, so the test counts on the
  // configuration being read after that.
  await writeFile(configFile, JSON.stringify({ ...config, plugin: [pluginFile] }));

  await engine.say(await engine.newSession(), "Read it.");
  assert.deepEqual(heard, [
    { role: "tool", tool_call_id: "call-0", content: "This file stays closed." },
  ]);
});

// A rejection fails only the tool call, while an abort stops the turn and is told as a session
// error too. The isTold column holds that difference.
for (const { reply, status, error, isTold } of [
  { reply: "once", status: "completed", error: undefined, isTold: false },
  { reply: "reject", status: "error", error: /^The user rejected permission/, isTold: false },
  { reply: "abort", status: "error", error: /stopped/, isTold: true },
]) {
  test(`a call that must be asked for waits, and "${reply}" ends the wait`, async (t) => {
    const model = modelThatCalls(["bash", { command: "echo hi" }]);
    const engine = await startTestEngine(t, model, { permission: { bash: "ask" } });
    const session = await engine.newSession();
    const events = await engine.events(t);
    await engine.begin(session, "Run it.");
    const asked = (await events.until("permission.asked")).at(-1)!.properties;
    assert.deepEqual([asked.permission, asked.patterns], ["bash", ["echo hi"]]);

    // An abort is sent to the session and leaves the permission request unanswered; the wait has
    // to end all the same.
    if (reply === "abort") await engine.ask("POST", `/session/${session.id}/abort`);
    else await engine.ask("POST", `/permission/${asked.id}/reply`, { reply });
    const told = await events.until("session.idle");
    const failure = told.find(({ type }) => type === "session.error")?.properties.error;
    assert.equal((failure as { name: string } | undefined)?.name === "MessageAbortedError", isTold);
    const [state] = await engine.toolStates(session);
    assert.equal(state?.status, status);
    if (error) assert.match(state?.error ?? "", error);
  });
}

test("a message that comes while another is answered is answered next", async (t) => {
  // The first promise tells that the model has been asked, the second holds its answer back.
  // Together they make sure that "Second." arrives in the middle of a turn. Once free is resolved
  // it stays so, and the second answer isn't held up.
  const [asked, free] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const engine = await startTestEngine(t, async () => {
    asked.resolve();
    await free.promise;
    return { text: "Answer." };
  });
  const session = await engine.newSession();
  const events = await engine.events(t);
  await engine.begin(session, "First.");
  await asked.promise;
  await engine.begin(session, "Second.");
  free.resolve();
  await events.until("session.idle");
  const texts = (await engine.messages(session)).map(({ parts }) =>
    parts.map((part) => (part.type === "text" ? part.text : "")).join(),
  );
  // Read at the first "session.idle", so the session must not go idle between the two answers.
  assert.deepEqual(texts, ["First.", "Answer.", "Second.", "Answer."]);
});

test("an answer that is cut off fails the turn, keeps its text, and the session goes on", async (t) => {
  let isCut = true;
  const engine = await startTestEngine(t, () => ({ text: "Half an answer", isCut }));
  const session = await engine.newSession();
  const events = await engine.events(t);
  await engine.begin(session, "Tell me.");
  const types = (await events.until("session.idle")).map(({ type }) => type);
  // The error comes before the session is told to be idle, so a listener that stops at idle has
  // already heard why.
  assert.deepEqual(types.slice(-3), ["session.error", "session.status", "session.idle"]);
  const cut = (await engine.messages(session)).at(-1)!;
  assert.ok(cut.info.role === "assistant" && cut.info.error);
  assert.equal(cut.parts[0]?.type === "text" && cut.parts[0].text, "Half an answer");

  // The model function reads this variable at each request, so the same session now gets a whole
  // answer.
  isCut = false;
  const next = await engine.say(session, "Again.");
  assert.equal(next.info.role === "assistant" && next.info.finish, "stop");
});

// A 502 may pass and is tried again; a 401 would only be repeated, so it fails at once.
for (const { refusal, calls } of [
  { refusal: [502, "Nobody there"] as const, calls: 3 },
  { refusal: [401, "Sign in again"] as const, calls: 1 },
]) {
  test(`a model call refused with ${refusal[0]} is made ${calls} times in all`, async (t) => {
    let made = 0;
    const engine = await startTestEngine(t, () => {
      made += 1;
      // Refuses the first two requests whatever the status. With 502 the third one gets the text;
      // with 401 there is no second request, and made stays at 1.
      return made < 3 ? { refusal: [...refusal] } : { text: "Here I am." };
    });
    const { info } = await engine.say(await engine.newSession(), "Hello.");
    assert.equal(made, calls);
    const error = info.role === "assistant" ? info.error?.data.message : "";
    // After successful retries no error may remain on the answer. After a 401 the refusal's own
    // text must be there.
    assert.equal(error, calls === 1 ? refusal[1] : undefined);
  });
}

test("a helper works in a session of its own, under the rules of the one that asked", async (t) => {
  const task = { agent: "general", description: "Look", prompt: "Find it." };
  const engine = await startTestEngine(t, ({ messages }) => {
    // One function plays both models. The helper's prompt stands as a message only in the helper's
    // own session; the asking session has it inside the arguments of the call.
    const isHelper = messages.some(({ content }) => content === "Find it.");
    if (isHelper) return { text: "Found it." };
    return modelThatCalls(["task", task])({ messages });
  });
  const permission = [{ permission: "bash", pattern: "*", action: "deny" }];
  const session = await engine.ask<{ id: string }>("POST", "/session", { title: "a", permission });
  await engine.ask("POST", `/session/${session.id}/message`, {
    parts: [{ type: "text", text: "Have it found." }],
  });
  const [child] = await engine.ask<object[]>("GET", `/session/${session.id}/children`);
  // The child must carry the same rule as its parent, or a helper could run what the asking
  // session is denied.
  assert.partialDeepStrictEqual(child, { parentID: session.id, permission });
  const [state] = await engine.toolStates(session as never);
  assert.equal(state?.output, "Found it.");
});

test("a question waits for the member, and the model reads the answer", async (t) => {
  const question = { questions: [{ question: "Which one?" }] };
  const engine = await startTestEngine(t, modelThatCalls(["question", question]));
  const session = await engine.newSession();
  const events = await engine.events(t);
  await engine.begin(session, "Ask me.");
  // The id is known only from the event, and the turn stays open until the reply is posted under
  // it.
  const { id } = (await events.until("question.asked")).at(-1)!.properties;
  await engine.ask("POST", `/question/${id}/reply`, { answers: [["The left one"]] });
  await events.until("session.idle");
  const [state] = await engine.toolStates(session);
  assert.equal(state?.output, "The member answered:\nWhich one? The left one");
});

test("a conversation that fills the model's window goes on from a summary", async (t) => {
  const heard: unknown[][] = [];
  const engine = await startTestEngine(t, ({ messages }) => {
    heard.push(messages.filter(({ role }) => role !== "system").map(({ content }) => content));
    // The 900 tokens reported with the first answer are what makes the engine sum up before it
    // goes on. The requests are then "First.", the summary, and "Second.", so the second one is
    // answered with the summary's text.
    return heard.length === 2 ? { text: "We spoke." } : { text: "Yes.", tokens: 900 };
  });
  const session = await engine.newSession();
  await engine.say(session, "First.");
  await engine.say(session, "Second.");
  assert.deepEqual(heard[1]?.slice(0, 3), ["First.", "Yes.", "Second."]);
  // The summary takes the place of the earlier messages, and the waiting message follows it behind
  // a reminder. The s flag lets the dot match line breaks within the reminder.
  const [summary, reminder] = heard[2]!;
  assert.equal(summary, "We spoke.");
  assert.match(String(reminder), /^<system-reminder>.*\n\nSecond\.$/s);
});

test("a revert takes back what a message changed and nothing else, and can be taken back", async (t) => {
  // One command covers the three kinds of change: a file rewritten, one removed and one made.
  const change = { command: "echo new > changed.txt; rm old.txt; echo x > made.txt" };
  const engine = await startTestEngine(t, modelThatCalls(["bash", change]));
  const files = ["changed.txt", "old.txt", "made.txt", "mine.txt"];
  const read = () =>
    Promise.all(
      files.map((name) => readFile(join(engine.directory, name), "utf8").catch(() => "")),
    );
  await writeFile(join(engine.directory, "changed.txt"), "before\n");
  await writeFile(join(engine.directory, "old.txt"), "old\n");
  const session = await engine.newSession();
  await engine.say(session, "Change them.");
  // Written after the turn, outside a tool call, so it belongs to no noted change and has to
  // survive both the revert and its undoing.
  await writeFile(join(engine.directory, "mine.txt"), "mine\n");

  const [first] = await engine.messages(session);
  await engine.ask("POST", `/session/${session.id}/revert`, { messageID: first?.info.id });
  assert.deepEqual(await read(), ["before\n", "old\n", "", "mine\n"]);
  await engine.ask("POST", `/session/${session.id}/unrevert`);
  assert.deepEqual(await read(), ["new\n", "", "x\n", "mine\n"]);
});

test("an MCP server that is switched off before anybody needed it stays off", async (t) => {
  const notes = { type: "local" as const, command: [process.execPath, "-e", ""] };
  const engine = await startTestEngine(t, () => ({ text: "" }), { mcp: { notes } });
  // No session has been started by now, so the switch-off comes before a turn could have needed
  // the server.
  await engine.ask("POST", "/mcp/notes/disconnect");
  assert.deepEqual(await engine.ask("GET", "/mcp"), { notes: { status: "disabled" } });
});
