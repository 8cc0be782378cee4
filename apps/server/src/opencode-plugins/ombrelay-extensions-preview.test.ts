/*
 * Runs the plugin's prompt hook on a stub engine and compares the texts it adds after the first
 * one, which decides whether the request counts as the agent's.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AGENT_PROMPT_START } from "../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../agent/prompts/section-texts.ts";
import type { PluginInput } from "./engine-hooks.ts";
import { extensionsPreview } from "./ombrelay-extensions-preview.ts";

test("the agent learns how to reach the organisation and the app; a title request gets nothing", async () => {
  // The stub reads this variable at each call, so a later assignment changes what the engine
  // answers.
  let permission = {};
  const client = { call: async () => ({ data: { permission } }) };
  const addedTexts = async (first: string) => {
    // A new plugin each time, because the check of offered tools keeps the first configuration it
    // gets.
    const hooks = await extensionsPreview({ directory: "/site", client } as PluginInput);
    const system = [first];
    await hooks["system.texts"]?.({ agent: "ombrelay", providerID: "p", modelID: "m" }, { system });
    return system.slice(1);
  };
  assert.deepEqual(
    await addedTexts(AGENT_PROMPT_START),
    (["extension-discovery", "agent-surface", "browser"] as const).map((name) =>
      PROMPT_SECTIONS[name].trim(),
    ),
  );
  assert.deepEqual(await addedTexts("Write a title."), []);

  // The narrower "web_*" must win over "*" for `web_open` to count as left out.
  permission = { "*": "allow", "web_*": "deny" };
  const texts = await addedTexts(AGENT_PROMPT_START);
  assert.ok(!texts.includes(PROMPT_SECTIONS.browser.trim()), "no browser is promised");
});
