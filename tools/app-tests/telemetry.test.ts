// What the app tells its maker, as the relay and the usage API receive it. The member's folder,
// chats, files and settings all hold one marker word, which must never arrive.
import assert from "node:assert/strict";
import { existsSync, globSync } from "node:fs";
import { mkdir, mkdtemp, readFile, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { after, test } from "node:test";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { waitFor } from "desktop-stand-in";
import { assertFitsSchema } from "./otlp-schema.ts";
import { startApp } from "./start-app.ts";

/**
 * The tests put this word into whatever the member could name or write, and the last test searches
 * all that arrived for it. A new test should do the same with its own names and texts.
 */
const MARKER = "zebrafish";
const TOOLS = join(import.meta.dirname, "../../stand-ins/engine/src/mcp/fixture-program.ts");

/**
 * The project lies outside the app's own data folder, so its parent needs its own removal below.
 * `realpath` resolves a linked temporary folder, so that this path has the same form as the one
 * the system reports.
 */
const parent = await realpath(await mkdtemp(join(tmpdir(), "telemetry-")));
const project = join(parent, MARKER);
await mkdir(project);
const app = await startApp({
  args: ["--workspace", project],
  env: { BRIVANE_USAGE_QUIET_MS: "300" },
});
after(() => rm(parent, { recursive: true, force: true, maxRetries: 10 }));
/**
 * Both belong to the cloud, which outlives the app's restarts, so spans, posts and sums pile up
 * over the whole file. A test that needs a fresh count empties them in place or notes their length
 * first.
 */
const { telemetry, usage } = app.cloud;
const { activeId: workspace } = await app.server<{ activeId: string }>("GET /workspaces");
const here = `/workspace/${workspace}`;

type Span = (typeof telemetry.spans)[number];
const named = (name: string) => telemetry.spans.filter((span) => span.name === name);
/**
 * Resolves to the first span of that name which fits, or to the first of that name if no condition
 * is given. Spans of earlier tests count too, so a common name such as "message" may need a
 * condition.
 */
const arrived = (name: string, fits = (_: Span) => true) =>
  waitFor(`the span "${name}"`, () => named(name).find(fits));
/**
 * Keys are made of a group, a kind and a value, as in "finance job write_document" or "signed-out
 * step app_opened". A key that hasn't arrived is undefined and keeps the wait going.
 */
const counted = (key: string) => waitFor(`the count "${key}"`, () => usage.sums[key]);
const levelIs = (level: string) =>
  waitFor(
    `the level "${level}"`,
    async () => (await app.server<{ level: string }>("GET /app/telemetry")).level === level,
  );
/**
 * Finds the database by its name in the folders around the app's data. The timeout lets a query
 * wait up to five seconds for a lock held by someone else.
 */
const openDatabase = () =>
  new DatabaseSync(globSync(join(app.userData, "../**/runtime.sqlite"))[0]!, { timeout: 5000 });
const USAGE_ROW = "WHERE workspace_id = '__ombrelay_usage__'";

/** The quit sends what waits, so afterwards everything of the run before has arrived. */
async function restart() {
  await app.restart();
  await app.invoke("runtimeBootstrap");
}

/**
 * SIGKILL can't be caught, so the app neither sends what waits nor tidies up. A test has to call
 * `restart` before it uses the app again.
 */
async function kill() {
  const { pid } = app;
  process.kill(pid, "SIGKILL");
  await waitFor("the app to end", () => !isRunning(pid));
}

async function choose(label: string, option: string) {
  await app.openSettings("Privacy");
  // The wait for the response begins before the choice is made, as a quick answer could otherwise
  // be missed. When `choose` resolves, the server has answered the change.
  const stored = app.page.waitForResponse((response) => response.request().method() === "PUT");
  await app.page.getByLabel(label, { exact: true }).selectOption(option);
  await stored;
}

/** A chat whose model call is refused, with a sentence that holds the marker. */
async function failingChat() {
  await app.newChat();
  await app.ask("list the files");
  await app.say(`fail with ${MARKER}`);
  await app.conversation().getByText(`The model failed: ${MARKER}`).waitFor();
}

// The organisation's level is read at the start, when nobody was signed in yet.
await restart();
await levelIs("performance");
// The department becomes the group under which the counts arrive, hence "finance" in the keys
// below.
await choose("Department", "finance");

test("a chat arrives as one tree, and each of its tools and jobs once, although two windows listen", async () => {
  await app.invoke("__openAppWindow");
  const second = await waitFor("a second window", () => app.windows()[1]);
  // The second window must have loaded its page before the chat begins, or it would not be
  // listening and nothing could be reported twice.
  await second.getByRole("textbox", { name: "Message" }).waitFor();

  await app.newChat();
  await app.ask(`write ${MARKER} to ${MARKER}.txt then present ${MARKER}.txt`);
  const { traceId, spanId } = await arrived("message");
  await second.close();
  const children = () => telemetry.spans.filter(({ parentSpanId }) => parentSpanId === spanId);
  assert.deepEqual(
    children()
      .filter(({ name }) => name.startsWith("execute_tool"))
      .map(({ name }) => name),
    ["execute_tool write", "execute_tool present"],
  );
  const { traces } = (await (await fetch(`${app.cloud.page}requests`)).json()) as {
    traces: string[];
  };
  assert.match(
    traces.find((tree) => tree.startsWith(traceId)) ?? "",
    /\n {2}POST \/workspace\/:id\/opencode\/session\/:id\/prompt_async: .*\n {4}message: .*(\n {6}.*)*\n {6}chat \S+: \d+ ms, \d+ tokens in, \d+ out/,
  );
  await arrived("screen.open");
  await arrived("tessel-api request");

  await counted("finance job write_document");
  // A second message writes another file. Once its `find_files` has been counted, its writing has
  // had its chance to be counted as well, and `write_document` must still be 1.
  await app.ask(`write more to ${MARKER}.md then list the files`);
  await counted("finance job find_files");
  const once = [
    "job write_document",
    "feature file_made",
    "active_week member",
    "role_answer finance",
  ];
  assert.deepEqual(
    once.map((key) => usage.sums[`finance ${key}`]),
    [1, 1, 1, 1],
  );
});

test("the rail's tools, the member's own server and a scheduled run are named by fixed words", async () => {
  // The name is in capitals here, which is why the searches for the marker ignore case.
  await app.server("PUT /env", { key: MARKER.toUpperCase(), value: MARKER });
  const environment = { PORT: new URL(app.cloud.page).port };
  const config = { type: "local", command: [process.execPath, TOOLS], environment, enabled: true };
  await app.server(`POST ${here}/mcp`, { name: MARKER, config });
  // Reloads the engine after the new variable and server, before the chat that uses that server's
  // tool.
  await app.server(`POST ${here}/engine/reload`);
  await app.newChat();
  await app.say(`call ${MARKER}_say_hello with {"name": "${MARKER}"}`);
  // Fits "Allow" and "Allow once" and no longer label, so the permission is given for this call
  // without a lasting one.
  await app.page.getByRole("button", { name: /^Allow( once)?$/ }).click();
  await app.answer();
  await arrived("execute_tool custom:tool");
  await counted("finance feature connector");
  await app.ask("use tickets.list");
  await waitFor("the rail's tool", () =>
    telemetry.spans.some(({ name }) => /^execute_tool \S+:list$/.test(name)),
  );

  const { item } = await app.server<{ item: { id: string } }>("POST /scheduled-tasks", {
    name: MARKER,
    prompt: `read ${MARKER}.txt`,
    folder: workspace,
    model: { providerID: "brivane", modelID: "zur-5.3-flash" },
    schedule: { kind: "daily", time: "08:00", timezone: "UTC" },
  });
  await app.server(`POST /scheduled-tasks/${item.id}/run`);
  // Messages of earlier chats are still in the list, so the scheduled one is picked by its
  // trigger.
  const run = await arrived(
    "message",
    ({ attributes }) => attributes["brivane.trigger"] === "scheduled",
  );
  // The run has no parent, since no request of a page began it. The only `read` tool in the whole
  // file so far hangs below it.
  assert.deepEqual(
    [run.parentSpanId, named("execute_tool read").map((tool) => tool.parentSpanId)],
    [undefined, [run.spanId]],
  );
  await counted("finance feature scheduled_task_created");
  await counted("finance feature scheduled_run");
});

test("what is written while counting is off never reaches the labelling model", async () => {
  const labelRequests = () =>
    app.cloud.requests.filter(({ body }) => body.includes("Jobs already counted"));
  // Counting is off for the diary message and on for the next one in the same chat. The chat is
  // therefore checked, but the earlier message must be left out of what the model is sent.
  await app.server("PUT /app/usage", { off: true });
  await app.newChat();
  await app.ask("translate my diary");
  await app.server("PUT /app/usage", { off: false });
  await app.ask("list the files");
  // This chat is checked after the first one.
  await app.newChat();
  await app.ask("summarise the plan");
  await counted("finance job summarise");
  // Shows that the filter does find labelling requests; without it, the check for "diary" would
  // also pass on an empty list.
  assert.ok(labelRequests().some(({ body }) => body.includes("summarise the plan")));
  assert.ok(!labelRequests().some(({ body }) => body.includes("diary")));
});

test("odd records, a label that is no JSON and a failing relay change no chat", async () => {
  // "constructor" is a name that JavaScript objects inherit, so looking it up in a plain table of
  // known kinds would find something. The others are an unknown kind and a route that holds the
  // marker.
  const records = [
    { kind: "constructor", value: "name" },
    { kind: "hope", value: MARKER },
    { kind: "opened", route: `/${MARKER}`, readyMs: 1 },
  ];
  for (const route of ["POST /app/usage/records", "POST /app/telemetry/screens"]) {
    assert.deepEqual(await app.server(route, { records }), { accepted: 0 });
  }
  await app.newChat();
  await app.ask(`ramble about ${MARKER}`);
  // The log line names only the error's class, as its message could quote the chat.
  await waitFor("the failed check", async () =>
    (await readFile(app.outputFile, "utf8")).includes("usage: a chat could not be checked (Error)"),
  );
  for (const fault of ["status=500", "hang"]) {
    // Only the telemetry address fails, first with an error and then by never answering; the model
    // still works, so the chat has to go on as usual.
    app.cloud.changeFaults(`${fault},only=/v1/telemetry`);
    assert.match(await app.ask("write tea to list.txt"), /wrote list\.txt/);
  }
  // Neither receiver answers at the quit.
  app.cloud.changeFaults("hang");
  // Gives the quit something to send while nobody answers. The exit code 0 and the missing log
  // line show that sending gives up before the shutdown counts as overdue.
  await app.server("POST /app/usage/records", { records: [{ kind: "rating", value: "up" }] });
  assert.equal(await app.quit(), 0);
  assert.doesNotMatch(await readFile(app.outputFile, "utf8"), /the shutdown has not finished/);
  app.cloud.changeFaults("");
  await restart();
});

test('at "errors" only a failing message comes, with its ancestors', async () => {
  await choose("Reporting", "errors");
  await restart();
  // Emptied in place, as the cloud goes on adding to this same array. It comes after the restart,
  // whose quit still sends spans of the run before.
  telemetry.spans.length = 0;
  await failingChat();
  const failed = await arrived("message", ({ failure }) => failure !== undefined);
  await arrived(
    "POST /workspace/:id/opencode/session/:id/prompt_async",
    ({ spanId }) => spanId === failed.parentSpanId,
  );
  // The chat has two messages, and only the one that failed may arrive, so the count is 1.
  assert.deepEqual([named("message").length, named("screen.open").length], [1, 0]);
});

test("a request that fails on the server's side is reported as a log record", async () => {
  await assert.rejects(app.server("POST /app/print", { html: `${MARKER}.html` }), /502/);
  await waitFor("the record", () =>
    telemetry.posts.some(
      (post) => post.signal === "logs" && JSON.stringify(post).includes("/app/print"),
    ),
  );
});

test("a page's error and its crash are reported; a kill is, once, and no quit or second start", async () => {
  // Thrown from a timer, the error goes uncaught in the page and doesn't reject this call. The
  // message imitates a stack line, so the marker stands in the route, in the message and in what
  // looks like a file name.
  await app.page.evaluate(`location.hash = "/${MARKER}";
    setTimeout(() => { throw new RangeError("${MARKER}\\n    at ${MARKER} (${MARKER}.js:1:1)") })`);
  await arrived("screen.error", ({ failure }) => failure === "RangeError");
  await app.control.crashPage((await app.control.windows())[0]!.layers[0]!.pageId);
  await arrived("renderer.process_gone");

  await app.secondStart();
  // The second start has come and gone, and must have left the running app's file in place. The
  // kill that follows still has to be noticed at the next start.
  assert.ok(existsSync(join(app.userData, "run-marker")));
  await kill();
  await restart();
  await arrived("brivane.desktop.unclean_exit");
  // This restart follows a proper quit, so it must add no report. The count below covers all posts
  // since the start of the file and so rules out reports for earlier quits too.
  await restart();
  const mentions = JSON.stringify(telemetry.posts).match(/brivane\.desktop\.unclean_exit/g);
  assert.equal(mentions?.length, 1);
});

test("the stored usage row has no word of the member, and a damaged one stops the counting", async () => {
  // The app is stopped first, so that the row is complete and nothing writes over the damage done
  // below.
  await app.quit();
  {
    // `using` closes the database at the end of this block, before the app opens it again.
    using database = openDatabase();
    const row = JSON.stringify(
      database.prepare(`SELECT * FROM runtime_opencode_configs ${USAGE_ROW}`).get(),
    );
    // Shows that the row really holds counted work; only then does the missing marker mean
    // anything.
    assert.match(row, /write_document/);
    assert.doesNotMatch(row, new RegExp(MARKER, "i"));
    database.exec(`UPDATE runtime_opencode_configs SET config_json = 'no JSON' ${USAGE_ROW}`);
  }
  await restart();
  await app.newChat();
  assert.match(await app.ask("write tea to list.txt"), /wrote list\.txt/);
  assert.deepEqual(await app.server("GET /app/usage"), {
    available: true,
    off: true,
    paused: false,
  });
  // The damaged row left counting switched off, and the tests below need it on.
  await app.server("PUT /app/usage", { off: false });
});

test('with "off" nothing is sent, not even of a kill right after the choice', async () => {
  await choose("Reporting", "off");
  // The kill follows the server's answer at once, so the choice must have been stored by then and
  // not be waiting for a quit.
  await kill();
  const received = () => [telemetry.posts.length, usage.bodies.length];
  const before = received();
  await restart();
  await failingChat();
  // A quit sends what waits, so after this second restart anything held back from the failing chat
  // would have arrived and raised one of the two numbers.
  await restart();
  assert.deepEqual(received(), before);
  await choose("Reporting", "");
  await levelIs("performance");
});

test("signed out, only errors and the first steps go, without token and organisation", async () => {
  await app.openSettings("Account");
  await app.button("Sign out").click();
  await app.button("Sign in").waitFor();
  await app.quit();
  // Noted after the quit, which sends the last posts of the signed-in run; taken earlier, those
  // would be among the ones checked for being anonymous.
  const earlier = telemetry.posts.length;
  // The keys are deleted one by one because the cloud goes on counting in this same object.
  for (const key of Object.keys(usage.sums)) delete usage.sums[key];
  await restart();
  await app.control.holdAddresses();
  await app.button("Create account").click();
  // A rating isn't one of the first steps, so it must be missing from the sums compared at the
  // end.
  await app.server("POST /app/usage/records", { records: [{ kind: "rating", value: "down" }] });
  await app.page.evaluate("setTimeout(() => { throw new SyntaxError() })");
  await arrived("screen.error", ({ failure }) => failure === "SyntaxError");
  await counted("signed-out step create_account_pressed");
  await app.quit();
  assert.ok(telemetry.posts.slice(earlier).every(({ isAnonymous }) => isAnonymous));
  assert.deepEqual(usage.sums, {
    "signed-out step app_opened": 1,
    "signed-out step create_account_pressed": 1,
  });
});

// Has to stay the last test, since it judges what all the others made the app send. It reads only
// what the cloud has kept, so it doesn't matter that the app has quit.
test("every body was taken and fits the published schema, and none holds the marker", () => {
  assert.deepEqual(
    telemetry.posts.filter(({ isTaken }) => !isTaken),
    [],
  );
  for (const { signal, body } of telemetry.posts) assertFitsSchema(signal, body);
  // Proves that each of the three kinds has arrived, so that the schema check above has covered
  // them all.
  assert.deepEqual(
    new Set(telemetry.posts.map(({ signal }) => signal)),
    new Set(["traces", "logs", "metrics"]),
  );
  const everything = JSON.stringify([telemetry.posts, usage.bodies]);
  // Beside the marker, this looks for ids that start with "ses_" and for the workspace's id. The
  // home folder is searched for as plain text, as a path may hold characters that mean something
  // else in a pattern.
  assert.doesNotMatch(everything, new RegExp(`${MARKER}|ses_|${workspace}`, "i"));
  assert.ok(!everything.includes(app.home));
});
