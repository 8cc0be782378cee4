/*
 * Runs the plugin's tools and its hook against a fake local server and real files, and checks the
 * text that goes back to the model, the requests that were sent and what the member was asked. One
 * plugin and one disk serve the file, so what a test puts in the folder is still there for the
 * next. A test that needs the server queues its responses first and then compares what the server
 * received.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join, relative } from "node:path";
import { after, type TestContext, test } from "node:test";
import { ENGINE_REFUSAL_PREFIXES } from "@ombrelay/types/artifact-failures";
import { scratchDirFor } from "../agent/environment/scratch-and-inbox.ts";
import { contentState } from "../core/artifacts/content-state.ts";
import type { ToolContext } from "./engine-hooks.ts";
import { ombrelayPublish } from "./ombrelay-publish.ts";
import { createPresentContext } from "./present/feature.ts";
import { createPublishSentences } from "./publish/prompt-sentences.ts";
import { fakeLocalServer } from "./testing/fake-server.ts";
import { createMemberDisk } from "./testing/member-disk.ts";
import { toolContext } from "./testing/tool-context.ts";

const disk = await createMemberDisk();
after(() => disk.remove());
// The plugin below builds its organisation guard from its context's environment while it is being
// made, so the disk's variables go in first.
Object.assign(process.env, disk.env);

/**
 * Whatever is asked, the answer names `turn` as the parent message. That is the `turnId` expected
 * in the publish request.
 */
const client = { call: async () => ({ data: { info: { parentID: "turn" } } }) };
const hooks = await ombrelayPublish({ directory: disk.a, client });
/**
 * `disk.put` takes a path from the member's home, while the scratch folder's path is absolute.
 */
const putInScratch = (name: string) =>
  disk.put(relative(disk.home, join(scratchDirFor(disk.a), name)), "draft");
const page = await disk.put("A/page.html", "page");

/**
 * By default the member agrees at once. A test that wants a refusal, or wants to see the question,
 * passes its own `ask`.
 */
const run = (
  tool: "publish" | "withdraw",
  args: Record<string, unknown>,
  ask: ToolContext["ask"] = async () => {},
) => hooks.tools[tool].execute(args, { ...toolContext(disk.a), ask });

/** The server gives these responses in turn, and fails after them. Returns what it was sent. */
async function serverSays(t: TestContext, ...responses: [status: number, body: object][]) {
  // Returned while still empty and filled as requests arrive, so a test can also look at it in the
  // middle of a call.
  const sent: unknown[] = [];
  await fakeLocalServer(t, (body) => {
    sent.push(body);
    const [status, json] = responses.shift() ?? [503, { message: "The server is down" }];
    return Response.json(json, { status });
  });
  return sent;
}

test("a page from the scratch folder is moved in, asked about and published", async (t) => {
  // Two files are listed but `skippedCount` is 3, which gives the line "- and 1 more".
  const skipped = [
    { path: ".env", reason: "hidden" },
    { path: "brand.ttf", reason: "type not allowed" },
  ];
  const published = { path: "draft.html", title: "Plan", link: "https://c/a/1", version: 2 };
  const sent = await serverSays(t, [
    201,
    {
      ...published,
      access: "organization",
      organisation: "Bar",
      skipped,
      skippedCount: 3,
      notes: ["A note."],
    },
  ]);
  // Runs at the moment of the question and fails the publish if anything has reached the server by
  // then.
  const ask = t.mock.fn<ToolContext["ask"]>(async () => assert.deepEqual(sent, []));
  // Only the file's name survives the move: `deep/draft.html` in the scratch folder becomes
  // `draft.html` at the top of the chat's folder.
  const draft = await putInScratch("deep/draft.html");
  const path = join(disk.a, "draft.html");

  const lines = (await run("publish", { path: draft, title: " Plan " }, ask)).split("\n");
  assert.deepEqual(lines, [
    'Published draft.html as "Plan" (version 2): https://c/a/1',
    'Everyone in the organisation "Bar" can open it, and nobody else.',
    "Left out:",
    "- .env: hidden",
    "- brand.ttf: type not allowed",
    "- and 1 more",
    "If the page uses these files, make fonts WOFF2 and pictures PNG, JPEG or WebP, and link to where films and sounds are online. Then publish it again.",
    "A note.",
    `The file is now at ${path}; use that path from now on.`,
  ]);
  // Worked out from the file in its new place, and must equal the state that was sent along with
  // that path. The title was sent without its outer spaces.
  const state = await contentState(path);
  assert.deepEqual(sent, [{ path, state, title: "Plan", sessionId: "one", turnId: "turn" }]);
  assert.partialDeepStrictEqual(ask.mock.calls[0]?.arguments, [
    { permission: "publish", metadata: { approval: { permission: "publish", path } } },
  ]);
});

test("what can't be published fails before the member is asked, and stays where it is", async (t) => {
  const sent = await serverSays(t);
  const [clash, notes] = [await putInScratch("page.html"), await putInScratch("site/todo.txt")];
  for (const [path, code] of [
    [await disk.put("B/theirs.html", "x"), "outside_workspace"],
    ["missing.html", "file_not_found"],
    [notes, "not_html"],
    [clash, "destination_taken"],
    [join(notes, ".."), "folder_not_movable"],
  ] as const) {
    // An `ask` that fails would change the code at the end of the message, so the pattern also
    // proves that the member wasn't asked.
    await assert.rejects(
      run("publish", { path }, () => assert.fail("asked")),
      { message: new RegExp(`.\n{"code":"${code}"}$`) },
    );
  }
  // The server got nothing, and both drafts are still in the scratch folder.
  assert.deepEqual([sent, existsSync(clash), existsSync(notes)], [[], true, true]);
});

test("every failure ends in a line with a known code and its numbers", async (t) => {
  await serverSays(
    t,
    [
      413,
      { code: "too_many_files", message: "Too many.", details: { count: 5, id: "x", limit: 3 } },
    ],
    [403, { code: "forbidden", message: "No." }],
  );
  // One message for each call, in the order of the responses; the third finds the queue empty and
  // gets the 503. Of the details only the numbers are passed on, the limit first, and `id` is
  // dropped. A code that isn't known, such as `forbidden`, becomes `publish_failed`.
  for (const message of [
    'Too many.\n{"code":"too_many_files","limit":3,"count":5}',
    'No.\n{"code":"publish_failed"}',
    'The server is down\n{"code":"publish_failed"}',
  ]) {
    await assert.rejects(run("publish", { path: page }), { message });
  }
  await assert.rejects(
    run("publish", { path: page }, () => Promise.reject(new Error("Gone"))),
    /"cannot_ask"}$/,
  );
  // A refusal by the engine must come back as the same error object, with the code line added to
  // its message. Any other failure to ask gives `cannot_ask`, as above.
  const refusal = new Error(`${ENGINE_REFUSAL_PREFIXES.rejected}: not yet`);
  assert.equal(
    await run("publish", { path: page }, () => Promise.reject(refusal)).catch((error) => error),
    refusal,
  );
  assert.match(refusal.message, /not yet\n\{"code":"permission_rejected"\}$/);
});

test("a withdraw that would delete other people's records asks, and tries once more", async (t) => {
  const held = {
    code: "withdraw_needs_approval",
    message: "Ask.",
    details: { id: "a1", title: "Party" },
  };
  // The server insists a second time, after the member agreed. The error is then passed on instead
  // of asking again.
  const sent = await serverSays(t, [403, held], [403, held]);
  const ask = t.mock.fn<ToolContext["ask"]>(async () => {});
  await assert.rejects(run("withdraw", { path: "gone.html" }, ask), /"withdraw_needs_approval"}$/);
  // The first request names the file by its path, the second by the id from the server's answer.
  assert.deepEqual(sent, [{ path: join(disk.a, "gone.html") }, { id: "a1" }]);
  // If `ask` was never called, the list is empty and the default fails the test here.
  const [{ patterns, metadata } = assert.fail()] = ask.mock.calls[0]?.arguments ?? [];
  assert.deepEqual(patterns, ["records:a1"]);
  const approval = { permission: "withdraw", id: "a1" };
  assert.deepEqual(metadata, { approval, path: join(disk.a, "gone.html"), title: "Party" });
});

test("a tool that the organisation switched off is refused, also while the server is down", async (t) => {
  t.mock.method(console, "warn", () => {});
  // Only one answer is queued, so a later request gets the 503. The last `web_open` must still be
  // refused, from what was learned before. `webfetch` passes because it lacks the underscore in
  // `web_*`.
  await serverSays(t, [200, { refusals: [{ tools: ["web_*"], sentence: "It is off." }] }]);
  const call = (tool: string) => hooks["tool.execute.before"]({ tool }, { args: {} });
  await assert.rejects(call("web_open"), { message: "It is off." });
  await call("webfetch");
  await assert.rejects(call("web_open"), { message: "It is off." });
});

test("the prompt tells of publishing only while the engine offers the tool", async () => {
  // Builds the sentences anew with an engine whose settings hold the given permission for
  // publishing.
  const sentencesWith = (publish: string) => {
    const client = { call: async () => ({ data: { permission: { publish } } }) };
    return createPublishSentences(
      createPresentContext({ directory: disk.a, client }, { OMBRELAY_CONSOLE_ORIGIN: "https://c" }),
    )();
  };
  // The address must start with the console origin from the environment passed in above.
  assert.match(await sentencesWith("ask"), /^ An artifact .* https:\/\/c\/a\/lib\/v2\/data\.md/);
  assert.equal(await sentencesWith("deny"), "");
});
