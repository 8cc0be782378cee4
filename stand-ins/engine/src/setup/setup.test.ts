/*
 * Starts an engine over a scratch tree of files and checks through its HTTP answers what it took
 * from them. The files are written after the start but before the first request. A final prompt
 * then shows which texts reach the model.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { startTestEngine } from "../fixture-engine.ts";
import type { Agent } from "./agents.ts";

test("the engine is what its own files say, and of a project it reads only the instructions", async (t) => {
  // Collects the first two messages of each model call, so places 0 and 1 belong to the first
  // call.
  const told: unknown[] = [];
  const engine = await startTestEngine(
    t,
    ({ messages }) => {
      told.push(messages[0]?.content, messages[1]?.content);
      return { text: "Hello." };
    },
    {
      default_agent: "helper",
      agent: {
        helper: { mode: "primary", prompt: "You help.", tools: { todowrite: false } },
        explore: { disable: true },
      },
      permission: { bash: "ask" },
    },
  );
  const { root, directory, environment } = engine;
  // Some files must be found and others must leave no trace: the project's `opencode.json` and
  // `.claude` folder, and the configuration below `home`. "Does: things" is invalid YAML and
  // exercises the line-by-line fallback; the skill without a head must be skipped for want of a
  // name.
  const files = {
    "setup/skills/own/SKILL.md": "---\nname: own\ndescription: Does: things\n---\nDo them.",
    "setup/skill/nameless/SKILL.md": "No head.",
    "setup/agents/team/review.md": "---\ndescription: Reviews\n---\nYou review.",
    "setup/commands/tidy.md": "Tidy $1.",
    "project/AGENTS.md": "Be brief.",
    "project/opencode.json": '{"plugin":["stranger"]}',
    "project/.claude/skills/foreign/SKILL.md": "---\nname: foreign\n---\nNo.",
    "home/.config/opencode/opencode.json": '{"mcp":{}}',
  };
  for (const [file, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, file)), { recursive: true });
    await writeFile(join(root, file), text);
  }

  const location = join(root, "setup/skills/own/SKILL.md");
  assert.deepEqual(await engine.ask("GET", "/skill"), [
    { name: "own", description: "Does: things", location },
  ]);
  const config = await engine.ask<Record<string, object>>("GET", "/config");
  // The absence of `plugin` and `mcp` shows that neither stray `opencode.json` was read.
  const keys = ["agent", "command", "default_agent", "permission", "provider"];
  assert.deepEqual(Object.keys(config).sort(), keys);
  // `explore` is still in the configuration, since `disable` takes effect only when the agents are
  // built from it. "team/review" is the file's path below its folder.
  assert.deepEqual(Object.keys(config.agent!).sort(), ["explore", "helper", "team/review"]);
  assert.partialDeepStrictEqual(await engine.ask("GET", "/path"), {
    home: environment.OPENCODE_TEST_HOME,
  });

  const agents = await engine.ask<Agent[]>("GET", "/agent");
  assert.ok(!agents.some(({ name }) => name === "explore"));
  // The switched-off tool comes last, right after the configuration's own rule, because this agent
  // has no `permission` itself.
  assert.deepEqual(agents.find(({ name }) => name === "helper")?.permission.slice(-2), [
    { permission: "bash", pattern: "*", action: "ask" },
    { permission: "todowrite", pattern: "*", action: "deny" },
  ]);

  await engine.say(await engine.newSession(), "Hello.");
  assert.match(
    String(told[0]),
    /^You help\.\n.*environment you are running in:\n<env>\n.*<\/env>$/s,
  );
  assert.equal(told[1], `Instructions from ${join(directory, "AGENTS.md")}:\nBe brief.`);
});
