/*
 * Tests the skill routes against a recording engine whose answers the tests control. The engine
 * loads skills from its own configuration folder, while saves land in the member's content folder,
 * so several tests write a copy on the engine's side and list its location by hand. The answer
 * arrays and objects are kept in variables and changed during a test, which changes what the
 * engine says from then on. Results are checked in the answers, in the files, and through left(),
 * which gives the audit summary followed by the reload triggers.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { recordSkillsLeftOut } from "../agent/skills/names.ts";
import { write as writeFile } from "../agent/skills/testing/skill-folders.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { runProjectServer } from "./testing/project-server.ts";

test("the list has what the engine loaded, and asks for a reload when that is out of date", async (t) => {
  const skill = { name: "letters", description: "Writes them", location: "<built-in>" };
  // GET /config needs an answer too, though these tests take nothing from it.
  const engine = await startRecordingEngine(t, { "GET /skill": [skill], "GET /config": {} });
  const { config, read, left } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  const { name, description } = skill;
  const { body } = await read("GET skills");
  assert.partialDeepStrictEqual(body, { items: [{ name, description }], engine: true });
  // A plain read leaves no audit summary and no reload trigger.
  assert.deepEqual(await left(), [undefined]);

  const { configRoot } = serverRoots({ configPath: config.configPath }).engine;
  // Changing this record makes what the engine loaded out of date, so the next read must leave a
  // trigger although no skill was saved.
  recordSkillsLeftOut(configRoot, ["a skill that gave way to one of the organisation's"]);
  await read("GET skills");
  assert.deepEqual(await left(), [undefined, { type: "skill", action: "updated" }]);

  // The window may have another project's engine reloaded, and must not be shown what this one had.
  engine.asked.length = 0;
  await read("GET skills");
  const asked = engine.asked.map(({ request }) => request.split("?")[0]);
  // Needed beside the comparison below: indexOf gives -1 for a request that was not made, which
  // would count as earlier than any other.
  assert.ok(asked.indexOf("POST /instance/dispose") >= 0);
  assert.ok(asked.indexOf("POST /instance/dispose") < asked.indexOf("GET /skill"));

  engine.stop();
  // A stopped engine doesn't make the list fail; it is empty and says that the engine isn't ready.
  assert.deepEqual((await read("GET skills")).body, {
    items: [],
    engine: true,
    engineReady: false,
  });
});

test("the member's own skill is saved, read, renamed and removed, and no other is", async (t) => {
  const loaded = [{ name: "letters", description: "Built in", location: "<built-in>" }];
  const engine = await startRecordingEngine(t, { "GET /skill": loaded, "GET /config": {} });
  const { config, read, write, left } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  const roots = serverRoots({ configPath: config.configPath });
  const folder = join(roots.content.skills, "report");
  const path = join(folder, "SKILL.md");

  const saved = await write("POST skills", { name: "report", content: "Go.", description: "D" });
  assert.deepEqual(saved.body, { name: "report", path, description: "D" });
  const trigger = { type: "skill", name: "report", action: "added", path };
  assert.partialDeepStrictEqual(await left(), ["Upserted skill report", trigger]);
  // The engine's copy lies elsewhere than the saved file, yet the read below must answer with the
  // path of the member's own file.
  const location = await writeFile(join(roots.engine.configRoot, "skills/report/SKILL.md"));
  loaded.push({ name: "report", description: "D", location });

  await writeFile(join(folder, "notes.md"));
  // Only notes.md is listed, since SKILL.md itself is left out of the folder's paths.
  assert.partialDeepStrictEqual((await read("GET skills/report?files=paths")).body, {
    item: { group: "yours", path },
    content: await readFile(path, "utf8"),
    paths: ["notes.md"],
  });

  // The refusals cover a built-in skill, a path that matches no listed skill, a blank name, a
  // clash that differs only in capitals, a name with a capital in it, and a name that would lead
  // out of the skills folder.
  for (const [route, body, code] of [
    ["DELETE skills/letters", undefined, "skill_not_found"],
    ["DELETE skills/report?path=/elsewhere/SKILL.md", undefined, "skill_not_found"],
    ["DELETE skills/%20", undefined, "invalid_skill_name"],
    ["POST skills/report/rename", { name: "LETTERS" }, "skill_name_taken"],
    ["POST skills/report/rename", { name: "Weekly" }, "invalid_skill_name"],
    ["POST skills", { name: "../out", content: "Go." }, "invalid_skill_name"],
  ] as const) {
    assert.equal((await write(route, body)).body.code, code, route);
  }

  config.workspaces[0]!.skillButtons = ["report"];
  // The new name is trimmed and written into the file, while the folder keeps the name "report".
  // The workspace's button follows the rename.
  await write("POST skills/report/rename", { name: " weekly " });
  assert.match(await readFile(path, "utf8"), /^name: weekly$/m);
  assert.deepEqual(config.workspaces[0]!.skillButtons, ["weekly"]);

  // The engine's list still says "report", so the path is what finds the skill. The answer's path
  // is the removed folder, not the file in it.
  const removed = await write(`DELETE skills/weekly?path=${encodeURIComponent(path)}`);
  assert.deepEqual(removed.body, { ok: true, name: "weekly", path: folder });
  assert.equal(existsSync(folder), false);
});

test("a save changes the file that was shown, at any depth and beside others of its name", async (t) => {
  const loaded: object[] = [];
  const answers: Record<string, unknown> = { "GET /skill": loaded, "GET /config": {} };
  const engine = await startRecordingEngine(t, answers);
  const { config, read, write } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  const { content, engine: ofEngine } = serverRoots({ configPath: config.configPath });
  // Three skills share one name, one of them nested, so picking the first, the last or the topmost
  // would fail for at least one.
  const own = ["a", "repository/skills/offer", "z"];
  for (const folder of own) {
    // The YAML comment after the name is not part of it: the skill must still be known as "offer".
    const text = `---\nname: offer # to clients\ndescription: D\n---\nOf ${folder}.\n`;
    await writeFile(join(content.skills, folder, "SKILL.md"), text);
  }
  for (const folder of own) {
    const location = await writeFile(join(ofEngine.configRoot, "skills", folder, "SKILL.md"));
    // Replaces the single entry in place, because the engine answers with this same array. On the
    // first pass the list is empty and the entry is just added.
    loaded.splice(0, 1, { name: "offer", description: "D", location });
    // The save sends a name but no path, so this read is what ties it to one of the three files.
    const shown = String((await read("GET skills/offer")).body.content);
    await write("POST skills", { name: "offer", content: `${shown}More.\n` });
  }
  for (const folder of own) {
    const text = await readFile(join(content.skills, folder, "SKILL.md"), "utf8");
    // Each file must end with its own line and exactly one addition; a save that went astray would
    // leave one file without it and another with the wrong text.
    assert.ok(text.endsWith(`Of ${folder}.\nMore.\n`), text);
  }

  // The last one is still open in the window, which may save it again, but not over a newer text.
  const last = join(content.skills, "z/SKILL.md");
  const opened = await readFile(last, "utf8");
  const saveMore = () => write("POST skills", { name: "offer", content: `${opened}And more.\n` });
  assert.equal((await saveMore()).status, 200);
  await writeFile(last, `${opened}From another computer.\n`);
  assert.equal((await saveMore()).body.code, "skill_changed");
  assert.match(await readFile(last, "utf8"), /another computer/);
  // The refusal comes once: the same save sent again is accepted.
  assert.equal((await saveMore()).status, 200);

  // A hanging engine holds no save up, and none lands in one of two skills by chance.
  answers["GET /skill"] = () => {};
  const save = { name: "offer", content: "New.", description: "D" };
  assert.equal((await write("POST skills", save)).body.code, "skill_name_taken");
  answers["GET /skill"] = loaded;

  // The engine, which a chat at work keeps from reading it anew, still knows it by its former name.
  const renamed = join(content.skills, "z/SKILL.md");
  await writeFile(renamed, "---\nname: quote\ndescription: D\n---\nMine.\n");
  // The stale list still ties "offer" to this file, so the save must look at the name now in the
  // file before writing there.
  await write("POST skills", save);
  assert.match(await readFile(renamed, "utf8"), /Mine/);
});
