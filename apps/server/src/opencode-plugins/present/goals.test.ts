/*
 * Checks the goal rules against small hand-built chats, without a running engine. The builders
 * below make single messages, which the tests string together into histories. The first tests pass
 * these straight to nextGoalRound and goalState, and the last one hands them to the tool through a
 * fake client. Order within a history matters, since a later call or message changes what the
 * earlier ones lead to.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatMessage } from "../../core/engine-client/chat-messages.ts";
import { goalState, nextGoalRound, ROUND_MARK } from "../../core/engine-client/goal-rounds.ts";
import type { ToolContext } from "../engine-hooks.ts";
import { createGoals } from "./goals.ts";

const model = { providerID: "brivane", modelID: "m" };
const member = { info: { role: "user", agent: "ombrelay", model }, parts: [{ type: "text" }] };
const hidden = (text: string) => ({
  info: { role: "user" },
  parts: [{ type: "text", text, synthetic: true }],
});
const reply = (info = {}) => ({ info: { role: "assistant", finish: "stop", ...info }, parts: [] });
/**
 * The blanks and quotes in the objective are there for the round's text, which must show it
 * trimmed and escaped.
 */
const call = (action: string, status = "completed") => ({
  ...reply(),
  parts: [
    { type: "tool", tool: "goal", state: { status, input: { action, objective: ' Say "hi" ' } } },
  ],
});
/**
 * Each round carries the same text, so the count must come from the marked messages and not from
 * the number in them: rounds(2) makes four messages, and round 3 follows.
 */
const rounds = (count: number) =>
  Array.from({ length: count }, () => [hidden(`${ROUND_MARK}1`), reply()]).flat();
const opened = [member, call("open")];
const stop = reply({ error: { name: "MessageAbortedError" } });

// The third value is the round due next, undefined for none. A refused done leaves the goal open,
// while a resume after blocked doesn't bring it back.
for (const [what, messages, round] of [
  ["an open goal", opened, 1],
  ["two rounds and another hidden message", [...opened, ...rounds(2), hidden("note"), reply()], 3],
  ["a goal opened anew", [...opened, ...rounds(2), call("open")], 1],
  ["a refused done", [...opened, call("done", "error")], 1],
  ["a resume after Stop", [...opened, ...rounds(2), stop, member, call("resume")], 1],
  ["Stop", [...opened, stop, member, reply()], undefined],
  ["done", [...opened, call("done")], undefined],
  ["blocked, then resumed", [...opened, call("blocked"), call("resume")], undefined],
  ["the last round", [...opened, ...rounds(50)], undefined],
  ["a cut reply", [...opened, reply({ finish: "length" })], undefined],
  ["an unfinished reply", [...opened, reply({ finish: undefined })], undefined],
  ["a failed reply", [...opened, reply({ error: { name: "APIError" } })], undefined],
] as [string, ChatMessage[], number | undefined][]) {
  test(`after ${what} comes ${round ? `round ${round}` : "no round"}`, () => {
    assert.equal(nextGoalRound(messages)?.round, round);
  });
}

// After 48 rounds comes 49, still an ordinary one; after 49 comes the last, whose text differs.
test("a round names the goal and goes to the member's model; the last one says to stop", () => {
  const { text, target } = nextGoalRound([...opened, ...rounds(48)])!;
  assert.match(
    text,
    /^<system-reminder>Goal round 49 of 50\. .* Goal: "Say \\"hi\\""\. Go on with it\./,
  );
  assert.deepEqual(target, { agent: "ombrelay", model });
  assert.match(
    nextGoalRound([...opened, ...rounds(49)])!.text,
    /limit of 50 rounds\. Call goal blocked/,
  );
  assert.equal(goalState([member, call("done")]).status, "none");
});

test("the tool takes blocked only after three rounds or a word from the member", async () => {
  // The fake chatOfCall answers "top" for every session, so a call from "below" counts as a
  // sub-agent's.
  const run = (data: ChatMessage[], args: Record<string, string>, sessionID = "top") =>
    createGoals({ client: { call: async () => ({ data }) }, chatOfCall: async () => "top" }).tools![
      "goal"
    ]!.execute(args, { sessionID } as ToolContext);
  const blocked = { action: "blocked", reason: "no key" };
  // The hidden note has the user role too, but must not pass for a word from the member.
  await assert.rejects(
    run([...opened, ...rounds(2), hidden("note")], blocked),
    /only after 3 rounds/,
  );
  assert.match(await run([...opened, ...rounds(3)], blocked), /is blocked/);
  assert.match(await run([...opened, member], blocked), /is blocked/);
  await assert.rejects(run([member], { action: "done" }), /no open goal/);
  await assert.rejects(run([], { action: "open", objective: " " }), /objective/);
  await assert.rejects(run([], { action: "open", objective: "x" }, "below"), /sub-agent/);
});
