// From the model's tool call through the engine, the plugin and the relay to the rail and back.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { rename, symlink, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, afterEach, test } from "node:test";
import type { CapabilityQuestion } from "@ombrelay/types/capabilities";
import { installedShare, shareOnRail } from "../../../agent/skills/testing/catalogue.ts";
import { MODEL, startRailServer, until } from "../testing/rail-server.ts";

/**
 * One server and one cloud serve all the tests here, so the files in the project folder, the mail
 * draft and the rail's list of runs carry over from one test to the next. Most tests go through
 * call(), which has the model use the tool in a new chat; the test then answers the question that
 * the engine raises and reads how the tool call ended. The others post to the relay's route
 * themselves, where they can choose the ids and see the raw answer.
 */
const { cloud, server, home, site, ask, askCloud, reconcile, stop } = await startRailServer();
after(stop);
afterEach(() => cloud.changeFaults(""));

const RELAY = "POST /app/cloud-capability";
const ATTACH = "microsoft-365.add_attachment";
/**
 * Has to be asked before the reconcile below stores an entry. The test of a missing rail checks
 * the answer later.
 */
const withoutRail = await ask(RELAY, { name: "tickets.list" });
await reconcile();
await ask("POST ~/engine/reload");

type Question = {
  id: string;
  permission: string;
  patterns: string[];
  /**
   * allow() posts this to the cloud unchanged, so the approval covers exactly what the question
   * showed.
   */
  metadata: CapabilityQuestion;
};
type CallState = { status: string; output?: string; error?: string };
type Message = { info: { id: string; role: string }; parts: { type: string; state: CallState }[] };

/** Has the model call a capability in a new chat. */
async function call(name: string, body?: object) {
  const { id: sessionID } = await ask<{ id: string }>("POST ~/opencode/session", {});
  const route = `~/opencode/session/${sessionID}/message`;
  const text = `call execute_capability with ${JSON.stringify({ name, body })}`;
  const model = { providerID: MODEL.provider, modelID: MODEL.model };
  // Not awaited, because the turn stays open while a question waits for its answer. A test must
  // reply first; only then can messages() and outcome() resolve.
  const turn = ask(`POST ${route}`, { model, parts: [{ type: "text", text }] });
  const messages = () => turn.then(() => ask<Message[]>(`GET ${route}`));
  return {
    sessionID,
    messages,
    // Takes the first question in the list without comparing its chat, so a test that leaves one
    // open would hand it to the next test.
    question: () => until(async () => (await ask<Question[]>("GET ~/opencode/permission"))[0]),
    /** The call as it stands when the turn has ended. */
    outcome: async () =>
      (await messages()).flatMap(({ parts }) => parts).find(({ type }) => type === "tool")!.state,
  };
}

const reply = ({ id }: Question, reply: string) =>
  ask(`POST ~/opencode/permission/${id}/reply`, { reply });

async function allow(question: Question) {
  // The cloud must know of the approval before the engine gets its reply: the reply has the call
  // posted again, and the rail then needs the approval.
  await askCloud("/v1/mcp/approvals", question.metadata);
  await reply(question, "once");
}

/**
 * Counts from the start of the cloud, across all tests. A test whose capability may have run
 * earlier must compare with a count of its own.
 */
const runsOf = (name: string) => cloud.rail.runs.filter((run) => run.name === name).length;
const onDraft = (name: string) =>
  cloud.rail.drafts.get("draft-1")?.attachments.find((one) => one.name === name);

test("a capability that reads runs unasked", async () => {
  assert.match((await (await call("tickets.list")).outcome()).output ?? "", /out of toner/);
});

test("a change waits for the member and runs once; a refusal ends only the call", async () => {
  const denied = await call("tickets.create", { title: "No coffee" });
  const question = await denied.question();
  assert.partialDeepStrictEqual(question, {
    permission: "execute_capability",
    patterns: ["tickets.create#connection:tickets"],
    metadata: { capability: "tickets.create", body: { title: "No coffee" } },
  });
  await reply(question, "reject");
  assert.equal((await denied.outcome()).status, "error");
  // The model's turn goes on after the refusal, so the last message still holds text.
  assert.ok((await denied.messages()).at(-1)?.parts.some(({ type }) => type === "text"));
  assert.equal(runsOf("tickets.create"), 0);

  const allowed = await call("tickets.create", { title: "No coffee" });
  await allow(await allowed.question());
  assert.match((await allowed.outcome()).output ?? "", /No coffee/);
  assert.equal(runsOf("tickets.create"), 1);
});

test("a yes counts in the organisation that asked, and nothing new runs there once another is chosen", async (t) => {
  const { ombrelay } = await ask<{ ombrelay: { brivaneOrgId: string } }>("GET /app/config");
  const choose = (brivaneOrgId: string) => ask("PATCH /app/config", { ombrelay: { brivaneOrgId } });
  // The choice is kept in the server that later tests share, so it is put back even when an
  // assertion fails.
  t.after(() => choose(ombrelay.brivaneOrgId));
  // A model may count its calls anew in each chat.
  const first = (sessionID: string) =>
    ask(RELAY, { name: "tickets.list", sessionID, messageID: "msg", callID: "call_0" });
  // The relay now remembers the current organisation for the ids ses_before, msg and call_0. The
  // call after the change differs only in its chat, so it counts as a new one: it passes the
  // organisation check and fails later, for want of a rail.
  await first("ses_before");
  const before = runsOf("tickets.create");
  const begun = await call("tickets.create", { title: "Raises" });
  const question = await begun.question();
  // The question is still open here. The yes has the call posted again under its old ids, and the
  // relay refuses it because the organisation remembered for them is no longer the chosen one.
  await choose("org_other");
  await allow(question);
  assert.match((await begun.outcome()).error ?? "", /another organisation/);
  // The rail would still take the former organisation's token.
  assert.equal((await first("ses_after")).code, "rail_unavailable");
  assert.equal(runsOf("tickets.create"), before);
});

test("a yes that the cloud wasn't told of sends nothing", async () => {
  const sending = await call("microsoft-365.send_draft", { messageId: "draft-1" });
  const question = await sending.question();
  // The model gave only the draft's id. The relay reads the attachments from the draft once the
  // rail has answered with a question, and adds them for the member to see.
  assert.partialDeepStrictEqual(question, {
    permission: "execute_locked_capability",
    metadata: { sendFacts: { attachments: [{ name: "logo.png" }], totalBytes: 2048 } },
  });
  // Unlike allow(), this tells only the engine. The call is posted again, but the rail finds no
  // approval for it.
  await reply(question, "once");
  assert.match((await sending.outcome()).error ?? "", /approval doesn't cover this call/);
  assert.equal(runsOf("microsoft-365.send_draft"), 0);
});

test("an approved file reaches the draft, also past a busy server, and its address stays hidden", async () => {
  const bytes = randomBytes(3_000_000);
  await writeFile(join(site, "Report.PDF"), bytes);
  await symlink(join(site, "Report.PDF"), join(site, "link"));
  // The fault below makes two uploads meet a busy server, and the two waits of 1 ms leave room for
  // a third attempt without slowing the test.
  server.config.attachmentBusyBackoffMs = [1, 1];
  cloud.changeFaults("upload-busy,times=2");
  const attaching = await call(ATTACH, { messageId: "draft-1", path: "link", size: 1 });
  const question = await attaching.question();
  // The model named a link and a size of 1. The question must show what the server found instead:
  // the file behind the link, its 3,000,000 bytes and the type that fits its ending, even in
  // capitals. With the 2048 bytes already on the draft the total is 3,002,048.
  assert.partialDeepStrictEqual(question.metadata, {
    body: { path: join(site, "Report.PDF"), size: bytes.length, contentType: "application/pdf" },
    attachFacts: { name: "Report.PDF", folder: site, draft: { totalBytes: bytes.length + 2048 } },
  });
  await allow(question);
  // Compares the whole output, so an upload address or any other extra field would fail the test.
  assert.deepEqual(JSON.parse((await attaching.outcome()).output ?? ""), {
    attached: { name: "Report.PDF", size: bytes.length },
    replaced: false,
    draftTotalBytes: bytes.length + 2048,
  });
  assert.ok(bytes.equals(onDraft("Report.PDF")!.bytes));
});

test("a file replaced while the question is open isn't sent", async () => {
  await writeFile(join(site, "offer.txt"), "ten crowns");
  const attaching = await call(ATTACH, { messageId: "draft-1", path: "offer.txt" });
  const question = await attaching.question();
  // Both texts are 10 bytes long, so the size can't give the change away. The rename puts a
  // different file at the approved path.
  await writeFile(join(site, "other.txt"), "two crowns");
  await rename(join(site, "other.txt"), join(site, "offer.txt"));
  await allow(question);
  assert.match((await attaching.outcome()).error ?? "", /changed after it was approved/);
  assert.equal(onDraft("offer.txt"), undefined);
});

test("what the agent may not read, or a mail can't carry, is refused before the rail is asked", async () => {
  const { sessionID, messages } = await call("tickets.list");
  // Permissions are looked up by message, so the ids come from a real turn: first the member's
  // message, then the agent's. The last case below passes the member's, from which no permissions
  // can be read.
  const [user, agent] = (await messages()).map(({ info }) => info.id);
  for (const name of ["fine.txt", "a\nb.txt", "../secret.txt"])
    await writeFile(join(site, name), "x");
  for (const name of ["empty.txt", "big.bin"]) await writeFile(join(site, name), "");
  // Makes the file 26,214,401 bytes long, one over the limit, without writing them. Rounded to one
  // decimal that still reads 25.0 MB.
  await truncate(join(site, "big.bin"), 25 * 1024 * 1024 + 1);
  // Opening a pipe that nobody writes to would block, so it has to be refused by its kind before
  // it is read.
  execFileSync("mkfifo", [join(site, "pipe")]);

  for (const [path, said, messageID = agent] of [
    [join(home, "secret.txt"), /outside-folders/],
    ["missing.txt", /does not exist/],
    ["pipe", /not a file/],
    ["empty.txt", /is empty/],
    ["big.bin", /is 25\.0 MB, over the 25 MB/],
    ["a\nb.txt", /cannot be a mail attachment's name/],
    [" ", /Name the file to attach/],
    ["fine.txt", /could not read the agent's permissions/, user],
  ] as const) {
    const body = { messageId: "draft-1", path };
    const result = await ask(RELAY, { name: ATTACH, body, sessionID, messageID, callID: "c" });
    // A refusal is an ordinary result marked as an error, and it must not carry filled-in inputs.
    assert.deepEqual([result.isError, result.filledBody], [true, undefined], path);
    assert.match(JSON.stringify(result.content), said);
  }
});

test("a missing or broken rail is an error of the route", async () => {
  assert.equal(withoutRail.code, "rail_unavailable");
  assert.equal((await ask(RELAY, { name: "" })).code, "invalid_request");
  // A refused status keeps a code of its own. Text that isn't JSON and an answer without end both
  // count as unreadable, while a cut connection is no ApiError and so becomes the route's general
  // error.
  for (const [fault, code] of [
    ["rail-expired", "rail_refused"],
    ["not-json", "rail_unreadable"],
    ["endless", "rail_unreadable"],
    ["cut=0", "internal_error"],
  ] as const) {
    cloud.changeFaults(fault);
    assert.equal((await ask(RELAY, { name: "tickets.list" })).code, code, fault);
  }
});

test("when the rail fails, the agent is told what to do, and when the call may have run", async () => {
  // After a cut connection, a 504 or an unreadable answer nobody knows whether the call ran. The
  // agent must hear that, or it might repeat a change that was already made.
  for (const [fault, sentence] of [
    ["cut=0", /may still have been carried out/],
    ["rail-expired", /answered 401\. .* sign in again under Settings/],
    ["rail-forbidden", /answered 403\. .* organisation doesn't allow this/],
    ["rail-membership", /answered 400\. .* under Extensions, Connectors/],
    ["status=504", /answered 504\. It may still have been carried out/],
    ["not-json", /could not be read\. It may still have been carried out/],
    ["status=429", /answered 429\. Try once more/],
  ] as const) {
    // Limited to the rail's path, because the model's answers come from the same cloud and the
    // turn needs them.
    cloud.changeFaults(`${fault},only=${new URL(cloud.rail.url).pathname}`);
    const { error } = await (await call("tickets.list")).outcome();
    assert.match(error ?? "", sentence);
  }
});

test("a colleague's skill that the agent has on this computer isn't run on the rail", async () => {
  // Imported here because imports at the top are loaded before startRailServer has set the folders
  // in the environment.
  const { serverRoots } = await import("@ombrelay/foundation/layout/folder-layout");
  const { recordSharesBuilt } = await import("../../../agent/skills/built-shares.ts");
  // The member has their own tea, which wins over the shared one, and coffee is a shared skill
  // already copied here. The relay looks at this record before it connects, so neither call
  // reaches the rail.
  recordSharesBuilt(serverRoots().engine.configRoot, {
    own: new Set(["tea"]),
    rail: [shareOnRail("tea")],
    installed: [installedShare("coffee")],
    leftOut: [],
  });
  for (const [name, said] of [
    ["plugin:p:tea", /a skill of their own named tea/],
    ["plugin:p:coffee", /installed on this computer as coffee/],
  ] as const) {
    assert.match(JSON.stringify(await ask(RELAY, { name })), said);
  }
});
