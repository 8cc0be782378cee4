/*
 * Checks the configuration that the engine is given. Most tests render a whole configuration from
 * a small record and look at one part of it; the last two call the functions for MCP entries and
 * for the text directly. Rendering depends on the record and options passed in, so the tests need
 * neither a server nor a temporary folder.
 */
import assert from "node:assert/strict";
import { basename } from "node:path";
import { test } from "node:test";
import { replyLanguageInstruction } from "../../agent/prompts/compose.ts";
import type { RuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { BRIVANE_PROVIDER_NPM, BRIVANE_PROVIDER_OPTIONS } from "../../core/state/model-provider.ts";
import { enginePluginFiles } from "./plugin-files.ts";
import {
  buildOmbrelayRuntimeConfigObjectFromSnapshot as build,
  engineConfigText,
  engineMcpEntries,
} from "./render.ts";

test("a new installation gives the engine the app's agent and no model", () => {
  // The rest is compared as a whole, so a new top-level key fails here. Without providers there is
  // no provider key, but enabled_providers is still written as an empty list.
  const { agent, permission, ...rest } = build({});
  assert.deepEqual(rest, {
    default_agent: "ombrelay",
    plugin: enginePluginFiles(),
    enabled_providers: [],
    disabled_providers: ["opencode", "ombrelay"],
    mcp: {},
    experimental: { continue_loop_on_deny: true },
  });
  assert.deepEqual(Object.keys(agent), ["ombrelay", "general", "explore"]);
  assert.equal(agent.general.prompt, agent.ombrelay.prompt);
});

test("prompts go to the app's own address, whatever the record says", () => {
  const elsewhere = { name: "Models", npm: "other", options: { baseURL: "https://other.example" } };
  // The stored name survives while npm and options are replaced. The entry that is no object is
  // dropped and so isn't enabled either.
  const { provider, enabled_providers } = build({ provider: { brivane: elsewhere, broken: 1 } });
  assert.deepEqual(enabled_providers, ["brivane"]);
  assert.deepEqual(provider, {
    brivane: {
      name: "Models",
      npm: BRIVANE_PROVIDER_NPM,
      options: { ...BRIVANE_PROVIDER_OPTIONS },
    },
  });
});

test("the engine goes by the window of the model that members are locked to", () => {
  const model = (context: number) => ({ name: "M", limit: { context, output: 32_000 } });
  const record = {
    provider: { brivane: { models: { a: model(200), b: model(64), c: model(8) } } },
  };
  const windows = (lockedModel?: string) =>
    build(record, { lockedModel }).provider?.["brivane"]?.models;
  // Locked to "b" with a window of 64, "a" comes down from 200 to 64 and keeps its output limit.
  // "c" stays at 8, because a window is only ever lowered.
  assert.deepEqual(windows("b"), { a: model(64), b: model(64), c: model(8) });
  // Without a known locked model the window is NaN, which fails the test for being above zero, so
  // the models stay as stored.
  for (const none of [undefined, "withdrawn"]) {
    assert.deepEqual(windows(none), record.provider.brivane.models);
  }
});

test("the member's own plugins run behind the app's", () => {
  const { plugin } = build({ plugin: ["b@1", "a"] });
  // The last of the app's plugins comes directly before the member's, which keep their versions
  // and their stored order.
  assert.deepEqual(
    plugin.slice(-3).map((file) => basename(file, ".ts")),
    ["ombrelay-oauth-page", "b@1", "a"],
  );
});

test("the agent is told the member's language and what the administrator switched off", () => {
  const promptOf = (...[record, options]: Parameters<typeof build>) =>
    build(record, options).agent.ombrelay.prompt;
  assert.ok(promptOf({}, { locale: "sv" }).includes(replyLanguageInstruction("sv")));
  assert.ok(promptOf({}).includes(replyLanguageInstruction(undefined)));
  assert.match(
    promptOf({}, { orgControls: { allowBrowser: false } }),
    /\n\n.*switched off: Browser/,
  );
  // No control is set here: the refusal stored in the record is enough to add the line about
  // publishing.
  const forbidden: RuntimeOpencodeConfig = { permission: { publish: "deny" } };
  assert.match(promptOf(forbidden), /switched off: Publishing pages\./);
  // Without artifacts there is nothing that an administrator could allow.
  assert.equal(promptOf(forbidden, { artifactsOffered: false }), promptOf({}));
});

test("the member's own programs get their environment and never the engine's", () => {
  const program = { type: "local", command: ["x"], environment: { KEY: "own" } };
  const stored = {
    "computer-use": program,
    "brivane-cloud": { type: "local" },
    site: { type: "remote", url: "https://site.example" },
  };
  // The entry's own KEY wins over the shared one, while SECRET, which it doesn't set, is blanked
  // so that the engine's value isn't inherited. The cloud entry and the remote one get no
  // environment.
  const given = engineMcpEntries(stored, { KEY: "", SECRET: "" }, ["computer-use"]);
  assert.deepEqual(given, {
    ...stored,
    "computer-use": { ...program, environment: { KEY: "own", SECRET: "" }, enabled: false },
  });
  // The stored entry must stay as it was, or the blanked values would pass for the member's own
  // settings.
  assert.deepEqual(program.environment, { KEY: "own" });
});

test("the same settings give the same text, in which only rules keep their order", () => {
  const rules = { z: { y: "ask", x: "deny" }, a: "allow" };
  // Under mcp the keys are sorted at every depth, so "c" comes before "d". Under permission "z"
  // stays before "a" and "y" before "x", as the order of rules has a meaning.
  assert.equal(
    engineConfigText({ permission: rules, mcp: { b: { d: 1, c: 2 }, a: [] } }),
    `{"mcp":{"a":[],"b":{"c":2,"d":1}},"permission":${JSON.stringify(rules)}}`,
  );
});
