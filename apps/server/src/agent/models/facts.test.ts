/*
 * Checks the path from a published list of models to what a call sends. Each test parses a small
 * list into facts by id, then asks which models are offered, which id and reasoning level go out,
 * and which model stands in for one that is gone. Entries may be malformed, so parsing has to cope
 * with them without throwing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  chatModels,
  enforcedContextWindow,
  parseModelFacts,
  resolveOfferedModel,
  resolveReasoningEffortToSend,
  sentModelId,
  unionOfPublishedReasoningLevels,
} from "./facts.ts";
import { derivedDefaultLevel, orderReasoningLevels } from "./reasoning-levels.ts";

const chat = { type: "chat", endpoint: "/v1/chat/completions" };
const thinking = (id: string, levels: unknown[], more = {}) => ({
  id,
  ...chat,
  supported_parameters: ["reasoning_effort"],
  reasoning_levels: levels,
  ...more,
});

test("a list is read entry by entry, and what has another form is left out", () => {
  const facts = parseModelFacts({
    data: [
      thinking(" a ", ["low", " low", 3, ""], { context_length: 0, context_window: 5 }),
      { id: " " },
      null,
      { id: "b", context_length: "9", tool_calling: "true" },
      { id: "a", context_length: 7 },
    ],
  });
  assert.deepEqual([...facts.keys()], ["a", "b"]);
  // The 7 comes from the second entry for "a", which replaces the first but keeps its place in the
  // order. The window of "b" is a text and not a number, so it counts as unknown.
  assert.deepEqual([...facts.values()].map(enforcedContextWindow), [7, null]);
  assert.equal(facts.get("b")?.toolCalling, false);
  for (const none of [undefined, [], { data: {} }]) assert.equal(parseModelFacts(none).size, 0);
});

test("only chat models are offered, and a pricing variant is only sent", () => {
  const facts = parseModelFacts({
    data: [
      { id: "a", ...chat },
      { id: "a-cache", ...chat },
      { id: "b-CACHE", ...chat },
      { id: "c", ...chat, endpoint: "/v1/images" },
      { id: "d", ...chat, type: "image" },
    ],
  });
  // The suffix is recognised in any case, and "b-CACHE" isn't offered even though the list has no
  // plain "b".
  assert.deepEqual(
    chatModels(facts).map(({ id }) => id),
    ["a"],
  );
  // "a" goes out as its listed variant. An id without a variant, or a value that is no text, comes
  // back unchanged.
  assert.deepEqual(
    ["a", "a-cache", "c", 5].map((model) => sentModelId(facts, model)),
    ["a-cache", "a-cache", "c", 5],
  );
});

// "none" sorts last and is never the usual level here. With only an unfamiliar level such as
// "Deep" beside it, there is no usual level.
for (const { published, ordered, usual } of [
  { published: ["max", "low", "high"], ordered: ["low", "high", "max"], usual: "high" },
  { published: ["none", " High "], ordered: ["high", "none"], usual: "high" },
  { published: ["max", "minimal"], ordered: ["minimal", "max"], usual: "max" },
  { published: ["Deep", "none", "Deep"], ordered: ["Deep", "none"], usual: undefined },
]) {
  test(`of the levels ${published.join(", ")} the usual one is ${usual ?? "none"}`, () => {
    assert.deepEqual(orderReasoningLevels(published), ordered);
    assert.equal(derivedDefaultLevel(ordered), usual);
  });
}

test("a call gets the chosen level where the model has it, and none where it would be refused", () => {
  const known = parseModelFacts({
    data: [thinking("a", ["low", "high", "max"]), thinking("b", ["none"]), { id: "c", ...chat }],
  });
  const level = (model: unknown, stored?: string, facts = known) =>
    resolveReasoningEffortToSend({ facts, model, stored });
  // "none" is sent only if it was chosen and the model publishes it: "a" doesn't, so it falls back
  // to "high".
  assert.deepEqual(
    [level("a"), level("a", " LOW "), level("a", "none"), level("b"), level("b", "none")],
    ["high", "low", "high", "high", "none"],
  );
  // No level goes to a model without reasoning, to one missing from a filled list, or to an id
  // that is no text.
  assert.deepEqual(
    [level("c", "low"), level("gone", "low"), level(7)],
    [undefined, undefined, undefined],
  );
  // An empty list says nothing about the model, so "high" is sent and the stored "low" is passed
  // over.
  assert.equal(level("anything", "low", new Map()), "high");
  assert.deepEqual(unionOfPublishedReasoningLevels([...known.values()]), [
    "low",
    "high",
    "max",
    "none",
  ]);
});

test("a model that left the list is stood in for by the one with the widest window", () => {
  const facts = parseModelFacts({
    data: [
      { id: "a", ...chat },
      { id: "b", ...chat, context_length: 9 },
      { id: "c", ...chat, context_length: 9 },
    ],
  });
  const offered = (modelID: string, providerID = "brivane", known = facts) =>
    resolveOfferedModel(known, { providerID, modelID }, "brivane").modelID;
  // "b" and "c" tie at 9, and the first listed wins. Another provider's model is left alone, and
  // so is any model while the list is empty.
  assert.deepEqual(
    [
      offered("a"),
      offered("gone"),
      offered("gone", "other"),
      offered("gone", "brivane", new Map()),
    ],
    ["a", "b", "gone", "gone"],
  );
});
