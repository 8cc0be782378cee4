import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { build } from "esbuild";
import { loadPlugins } from "../../../../stand-ins/engine/src/plugins/host.ts";
import { AGENT_PROMPT_START } from "../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../agent/prompts/section-texts.ts";
import { REPEATED_CALL_NOTE } from "./repeated-calls.ts";

const NAMES = [
  "capabilities-knowledge",
  "anthropic-adaptive-thinking",
  "anthropic-tool-schema",
  "brivane-session",
  "tool-definitions",
].map((name) => `ombrelay-${name}`);
const sources = NAMES.map((name) => join(import.meta.dirname, `${name}.ts`));

const load = (specs: string[]) =>
  loadPlugins({
    specs,
    client: {},
    directory: "/",
    worktree: "/",
    serverUrl: "http://127.0.0.1",
    environment: {},
  });
const { trigger, failures } = await load(sources);
const call = { sessionID: "ses_1", agent: "ombrelay", providerID: "brivane", modelID: "zur" };

const textsFor = async (modelID: string, ...system: string[]) =>
  (await trigger("system.texts", { ...call, modelID }, { system })).system;

test("the agent is told what the app has, and a title's call is left alone", async () => {
  assert.deepEqual(failures, []);
  const knowledge = PROMPT_SECTIONS["capabilities-knowledge"];
  assert.deepEqual(await textsFor("zur", AGENT_PROMPT_START), [AGENT_PROMPT_START, knowledge]);
  // A title's call lacks the agent's opening text, so nothing is added even for a model that
  // otherwise gets a third text.
  assert.deepEqual(await textsFor("claude-9", "Write a title."), ["Write a title."]);
  const told = await textsFor("claude-9", AGENT_PROMPT_START);
  assert.deepEqual([told.length, told[1]], [3, knowledge]);
});

test("a shipped plugin carries the texts with it", async (t) => {
  const outdir = await mkdtemp(join(tmpdir(), "plugins-"));
  t.after(() => rm(outdir, { recursive: true }));
  // "As built." differs from the text in the sources, so finding it in the answer proves that the
  // bundle used the defined value. `define` takes a JavaScript expression: the inner `stringify`
  // makes the JSON, and the outer one a string literal that holds it.
  const texts = { ...PROMPT_SECTIONS, "capabilities-knowledge": "As built." };
  await build({
    entryPoints: sources,
    bundle: true,
    platform: "node",
    format: "esm",
    outdir,
    outExtension: { ".js": ".mjs" },
    define: { __PROMPT_SECTIONS__: JSON.stringify(JSON.stringify(texts)) },
  });
  const built = await load(NAMES.map((name) => join(outdir, `${name}.mjs`)));
  assert.deepEqual(built.failures, []);
  const { system } = await built.trigger("system.texts", call, { system: [AGENT_PROMPT_START] });
  assert.deepEqual(system, [AGENT_PROMPT_START, "As built."]);
});

// Each row overrides fields of `call`. The agent's name is percent-encoded as UTF-8, so "ö"
// becomes "%C3%B6" and "/" becomes "%2F"; without a session its header is left out altogether.
for (const [told, headers] of [
  [
    { agent: "sök/på" },
    { "x-ombrelay-session": "ses_1", "x-ombrelay-agent": "s%C3%B6k%2Fp%C3%A5" },
  ],
  [{ sessionID: undefined }, { "x-ombrelay-agent": "ombrelay" }],
  [{ providerID: "other" }, {}], // another provider must not learn the member's chat ids
] as const) {
  test(`a call with ${JSON.stringify(told)} is tagged ${JSON.stringify(headers)}`, async () => {
    const output = await trigger("model.headers", { ...call, ...told }, { headers: {} });
    assert.deepEqual(output.headers, headers);
  });
}

const offered = async (parameters: Record<string, unknown>) =>
  (await trigger("tool.describe", { tool: "x" }, { description: "", parameters })).parameters;
const text = { type: "string" };

test("a tool with several forms of arguments is offered as one object that takes them all", async () => {
  const $schema = "https://json-schema.org/draft/2020-12/schema";
  const [add, remove] = [{ const: "add" }, { const: "remove" }];
  const forms = [
    { type: "object", properties: { do: add, name: text }, required: ["do", "name"] },
    { type: "object", properties: { do: remove, id: text, name: text }, required: ["do", "id"] },
  ];
  // `allOf` holds whichever form is chosen, so "place" stays required. Of the forms' own arguments
  // only "do" is required by both; "name" and "id" become optional. The two versions of "do"
  // differ and are joined by `anyOf`, while the equal ones of "name" stay a single schema.
  const place = { properties: { place: text }, required: ["place"] };
  assert.deepEqual(await offered({ $schema, oneOf: forms, allOf: [place], $defs: {} }), {
    type: "object",
    properties: { place: text, do: { anyOf: [add, remove] }, name: text, id: text },
    required: ["place", "do"],
    $defs: {},
  });
});

test("any other tool keeps its arguments as they are", async () => {
  // The `anyOf` sits inside a property, not at the top, so it is no choice between forms and must
  // survive. Only `$schema` goes.
  const plain = { type: "object", properties: { a: { anyOf: [text, { type: "null" }] } } };
  assert.deepEqual(await offered({ $schema: "draft", ...plain }), plain);
});

test("forms that are references are followed, also when one refers to itself", async () => {
  // In a JSON Pointer "~1" stands for "/", so "add~1one" below leads to the key "add/one".
  // "remove" includes itself, which must end without endless recursion and still yield "id". It
  // requires nothing, so the merged list of required arguments is empty.
  const $defs = {
    "add/one": { properties: { name: text }, required: ["name"] },
    remove: { properties: { id: text }, allOf: [{ $ref: "#/$defs/remove" }] },
  };
  const oneOf = [{ $ref: "#/$defs/add~1one" }, { $ref: "#/$defs/remove" }];
  const properties = { name: text, id: text };
  assert.deepEqual(await offered({ oneOf, $defs }), {
    type: "object",
    properties,
    required: [],
    $defs,
  });
});

test("the third equal call in a row is pointed out to the agent", async () => {
  const isNoted = async (path: string, sessionID = "ses_1") => {
    const names = { tool: "read", sessionID, messageID: "msg", callID: "call" };
    const { args } = await trigger("tool.execute.before", names, { args: { path } });
    const answer = await trigger(
      "tool.execute.answer",
      { ...names, args },
      { text: "", metadata: {} },
    );
    return answer.text.includes(REPEATED_CALL_NOTE);
  };
  const noted = [];
  // The calls run one after another because the count depends on their order. In "aabaa" the "b"
  // starts the count again, so the last "a" is the second in a row. The call in "ses_2" counts for
  // itself and doesn't interrupt "ses_1", whose next "a" is the third and gets the note.
  for (const path of "aabaa") noted.push(await isNoted(path));
  noted.push(await isNoted("a", "ses_2"), await isNoted("a"));
  assert.deepEqual(noted, [false, false, false, false, false, false, true]);
});
