/*
 * Checks that template chats can be read from incomplete or malformed settings, and that a copy
 * for another computer loses only the list of chats made here. Both tests use one fixture that
 * mixes valid and broken entries, so the second also makes sure that copying leaves its input
 * unchanged.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  normalizeBlueprintSessionTemplates,
  readMaterializedBlueprintSessions,
  sanitizeOmbrelayTemplateConfig,
} from "./template-chats.ts";

const made = { templateId: " t1 ", sessionId: "ses_1" };
/**
 * "empty" has neither title nor messages and "odd" is no object, so both are left out. The last
 * entry is still the fourth, hence its default title "Template session 4". The string "true"
 * doesn't count as true.
 */
const record = {
  blueprint: {
    sessions: [
      { title: " Plan ", openOnFirstLoad: "true" },
      { id: "empty" },
      "odd",
      {
        id: " t4 ",
        openOnFirstLoad: true,
        messages: [
          { role: "User ", text: " Hi " },
          { role: "system", text: "Hello" },
          { text: " " },
        ],
      },
    ],
    materialized: { sessions: { items: [made, { templateId: "t2", sessionId: " " }, null] } },
  },
};

test("template chats read whatever is stored, and count what they leave out", () => {
  assert.deepEqual(normalizeBlueprintSessionTemplates(record), [
    { id: "template-session-1", title: "Plan", messages: [], openOnFirstLoad: false },
    {
      id: "t4",
      title: "Template session 4",
      messages: [
        { role: "user", text: "Hi" },
        { role: "assistant", text: "Hello" },
      ],
      openOnFirstLoad: true,
    },
  ]);
  assert.deepEqual(readMaterializedBlueprintSessions(record), [
    { templateId: "t1", sessionId: "ses_1" },
  ]);
  for (const blueprint of [undefined, "text", [], { sessions: {}, materialized: [] }]) {
    assert.deepEqual(normalizeBlueprintSessionTemplates({ blueprint }), []);
    assert.deepEqual(readMaterializedBlueprintSessions({ blueprint }), []);
  }
});

test("the chats that this computer made stay behind, and nothing else does", () => {
  const { sessions, materialized } = record.blueprint;
  const kept = { ...record, version: 1 };
  const copy = sanitizeOmbrelayTemplateConfig(kept);
  // `sessions` was the only key of `materialized`, so the emptied object goes as well; with `at`
  // beside it, below, it stays.
  assert.deepEqual(copy, { blueprint: { sessions }, version: 1 });
  assert.ok(record.blueprint.materialized, "the record itself is as it was");
  const more = { blueprint: { materialized: { ...materialized, at: 1 } } };
  assert.deepEqual(sanitizeOmbrelayTemplateConfig(more), {
    blueprint: { materialized: { at: 1 } },
  });
  assert.deepEqual(sanitizeOmbrelayTemplateConfig({ blueprint: [1] }), { blueprint: [1] });
});
