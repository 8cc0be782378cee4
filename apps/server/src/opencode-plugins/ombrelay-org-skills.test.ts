/*
 * Runs the hook on the answer of the `skill` tool with a stub engine that lists two skills, and
 * checks what is put before the instructions.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PluginInput } from "./engine-hooks.ts";
import { orgSkills } from "./ombrelay-org-skills.ts";

test("the agent is told where a skill's files are, unless the engine brought the skill", async () => {
  const data = [
    { name: "built-in", location: "<built-in>" },
    { name: "letters", location: "/skills/my letters/SKILL.md" },
  ];
  const hooks = await orgSkills({
    client: { call: async () => ({ data }) },
  } as unknown as PluginInput);
  const told = async (name: string) => {
    const output = { text: "Do it." };
    await hooks["tool.execute.answer"]?.(
      { tool: "skill", sessionID: "one", args: { name } },
      output,
    );
    return output.text;
  };
  // The dot matches no line break, so the notice must be a single line, then a blank one. The
  // space in the folder's name must survive unescaped.
  assert.match(await told("letters"), /^.* files are in \/skills\/my letters\. .*\n\nDo it\.$/);
  assert.equal(await told("built-in"), "Do it.");
});
