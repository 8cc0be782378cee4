/*
 * Asks for the folder of a skill by both ways that the copy route knows. With a capability alone
 * it walks a colleague's share from not installed, through waiting for the member, to installed.
 * With a digest and a session it meets the obstacles to a copy one after another, using a second
 * server for the last.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { NAMESPACE, objectOf, resolvedOf } from "../agent/cloud-plugins/testing/plugins.ts";
import { runServer } from "../testing/running-server.ts";
import { runProjectServer } from "./testing/project-server.ts";

test("a share's installed folder is found without the desktop; a copy needs it and the rail", async (t) => {
  const { folder, ask, write } = await runProjectServer(t);
  const copy = async (body: object) => (await ask("POST /app/org-skills/copy", { body })).body;
  const capability = "plugin:p1:skills/report/SKILL.md";
  assert.equal((await copy({ capability })).code, "share_not_installed");

  const skill = objectOf("skill", "skills/report/SKILL.md");
  const share = (objects: object[]) =>
    write("POST cloud-plugins", { resolved: resolvedOf(objects, { owner: { kind: "member" } }) });
  // The script beside the skill makes the share wait for the member's permission; without it, the
  // next write installs the skill at once.
  await share([skill, objectOf("skill", "skills/report/run.sh")]);
  assert.match(String((await copy({ capability })).message), /once the member has allowed it/);
  await share([skill]);
  const installed = join(serverRoots().agent.plugins, "skills", NAMESPACE, "report");
  assert.deepEqual(await copy({ capability }), { folder: installed });

  const asked = { capability, digest: "0".repeat(64), sessionID: "chat" };
  // A blank session counts as a missing one.
  assert.equal((await copy({ ...asked, sessionID: " " })).code, "invalid_request");
  assert.equal((await copy(asked)).code, "org_skills_unavailable");
  // This server has a root for copies, so the request gets past that check and stops at the
  // missing rail.
  const desktop = await runServer(t, { config: { orgSkillsRoot: join(folder, "copies") } });
  const { body } = await desktop.ask("POST /app/org-skills/copy", { body: asked });
  assert.equal(body.code, "rail_unavailable");
});
