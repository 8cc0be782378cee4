/*
 * Checks which requests a run's rules let through and which lasting allowances a member may give a
 * task. The first tests call the rule and allowance functions directly, with a desk supplying the
 * config and home folder where paths matter. The connector test goes through the running service,
 * since removing a connector changes stored tasks. Refusals are told apart by their error code or
 * status.
 */
import assert from "node:assert/strict";
import { mkdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { AllowScope } from "@ombrelay/types/scheduled-tasks";
import { addMcp, removeMcp } from "../../agent/connectors/entries.ts";
import { ruleAction } from "../../core/engine-client/permission-rules.ts";
import { allowancesToAdd, checkAttachedAllowances, withAllowances } from "./allowances.ts";
import { neededOf, runRules } from "./run-rules.ts";
import { openTaskDesk } from "./testing/task-desk.ts";

const ATTACHED = "run_attached_file";
/**
 * Sixty-four hex digits, the length that a whole fingerprint must have, so patterns ending in it
 * count as one exact file.
 */
const PRINT = `#sha256:${"a".repeat(64)}`;

/**
 * The allowance for publish is here to show that it changes nothing: the table below still expects
 * "ask" for it.
 */
const allowedPermissions = [
  { permission: "webfetch", pattern: "https://a.test/*" },
  { permission: "publish", pattern: "*" },
  { permission: ATTACHED, pattern: "a.sh" },
];
// The third entry defaults to the second, so a row gives it only where allowing everything makes a
// difference, as for b.test: "ask" becomes "allow".
for (const [request, allowed, withEverything = allowed] of [
  ["webfetch https://a.test/b", "allow"],
  ["webfetch https://b.test/b", "ask", "allow"],
  ["external_directory /b/*", "ask", "allow"],
  [`${ATTACHED} a.sh`, "allow"],
  [`${ATTACHED} b.sh`, "ask"],
  ["run_outside_sandbox ls", "deny"],
  ["execute_locked_capability mail.send", "ask"],
  ["publish /site", "ask"],
  ["withdraw records:1", "ask"],
  ["offer_report bug", "ask"],
] as const) {
  test(`a run's request for ${request}: ${allowed}, with everything allowed ${withEverything}`, () => {
    const [permission = "", pattern = ""] = request.split(" ");
    const given = [false, true].map((allowEverything) =>
      ruleAction(runRules({ allowEverything, allowedPermissions }), permission, pattern),
    );
    assert.deepEqual(given, [allowed, withEverything]);
  });
}

test("what may be allowed of a run's request", async (t) => {
  const { config, folder: home } = await openTaskDesk(t);
  const add = async (permission: string, patterns: string[], more = {}, scope?: AllowScope) => {
    const needed = neededOf({ permission, patterns, always: [], metadata: {}, ...more });
    return (await allowancesToAdd({ config, home }, needed, scope)).map(({ pattern }) => pattern);
  };
  const folderOf = (path: string, archive = "t.zip") =>
    add(ATTACHED, [], { metadata: { path, archive, origin: "unpacked" } }, "folder");
  assert.deepEqual(await add("bash", ["rm a"]), ["rm a"]);
  assert.deepEqual(await add("bash", ["rm a"], { always: ["rm *"] }), ["rm *"]);
  // The engine's broader "*" is ignored for an attached file. Taken over, as "rm *" is for bash
  // above, it would allow every attached file.
  assert.deepEqual(await add(ATTACHED, [`a.sh${PRINT}`], { always: ["*"] }), [`a.sh${PRINT}`]);
  assert.deepEqual(await folderOf("/s/unpacked/chat/t.zip/bin/a.sh"), ["/s/unpacked/chat/t.zip/*"]);

  const { inbox } = serverRoots({ configPath: config.configPath, home }).agent;
  // The calls are wrapped in functions so that each starts inside its own assertion. In "a?.sh"
  // the wildcard is found once the fingerprint is cut off, and "abc" is too short to be a
  // fingerprint.
  for (const [code, refused] of [
    ["nothing_needed", () => allowancesToAdd({ config }, null)],
    ["locked_capability", () => add("execute_locked_capability", ["mail.send"])],
    ["needs_person", () => add("publish", ["/site"])],
    ["needs_person", () => add("offer_report", ["bug"])],
    ["no_lasting_allowance", () => add(ATTACHED, [`a?.sh${PRINT}`])],
    ["invalid_payload", () => add(ATTACHED, ["a.sh#sha256:abc"])],
    ["folder_not_offered", () => folderOf("/s/a.sh")],
    ["no_lasting_allowance", () => folderOf("/s/unpacked/chat/*.zip/a.sh", "*.zip")],
    ["inbox_not_allowed", () => folderOf(`${inbox}/unpacked/chat/t.zip/a.sh`)],
  ] as const) {
    await assert.rejects(refused, { code });
  }
});

test("an edited allowance for attached files is one unchanged file or one folder apart from every inbox", async (t) => {
  const { config, folder: home } = await openTaskDesk(t);
  const olderInbox = join(home, "Site", ".opencode", "ombrelay", "inbox");
  await mkdir(olderInbox, { recursive: true });
  await symlink(olderInbox, join(home, "link"), "junction");
  const check = (pattern: string) =>
    checkAttachedAllowances({ config, home }, [{ permission: ATTACHED, pattern }]);
  await check(`${home}/tools/*`);
  await check(`/a.sh${PRINT}`);
  for (const pattern of ["*", "/*", "/tools/*/a.sh", "/t?/*", "/t\0/*", "/a.sh"]) {
    await assert.rejects(check(pattern), { status: 400 }, pattern);
  }
  // The project holds an inbox, the second spelling differs only in case, and the link leads into
  // the inbox. The last belongs to no known project and is recognised by its path alone.
  for (const folder of [
    `${home}/Site`,
    `${home}/SITE`,
    `${home}/link`,
    "/unknown/.opencode/ombrelay/inbox/a",
  ]) {
    await assert.rejects(check(`${folder}/*`), { code: "inbox_not_allowed" }, folder);
  }
});

test("a removed connector takes what tasks were allowed of it along", async (t) => {
  const desk = await openTaskDesk(t);
  await desk.service.start();
  const { id } = await desk.create();
  const run = await desk.runNow(id);
  const asked = { sessionID: "chat1", id: "ask", permission: "docs_read", always: ["*"] };
  desk.engine.emit("permission.asked", { ...asked, patterns: ["*"] });
  assert.equal((await desk.ended(id)).status, "needs_permission");
  // Two near misses stand beside docs_read: docs2_read shares only the letters before the
  // underscore, and external_directory is a built-in permission that looks like a tool of the
  // connector "external" removed below.
  const allowedPermissions = ["docs_read", "docs2_read", "external_directory"].map(
    (permission) => ({
      permission,
      pattern: "*",
    }),
  );
  await desk.service.use((tasks) => tasks.update(id, { allowedPermissions }));
  for (const name of ["docs", "external"]) {
    await addMcp(desk.config, name, { type: "local", command: ["a-program"] });
    await removeMcp(desk.config, name);
  }
  assert.deepEqual((await desk.task(id)).allowedPermissions, allowedPermissions.slice(1));
  // What the run had needed went with the connector too, so allowing it afterwards can't bring
  // docs_read back.
  const allow = desk.service.use((tasks) => tasks.allowNeeded(run.id));
  await assert.rejects(allow, { code: "nothing_needed" });
});

test("allowing a capability again replaces its allowance for another connection", () => {
  const capability = (pattern: string) => ({ permission: "execute_capability", pattern });
  // Without their connection suffix the first and last patterns are both "a", so the new one
  // replaces the old and comes last, after "b".
  const [old, other, added] = ["a#connection:1", "b", "a#connection:2"].map(capability);
  assert.deepEqual(withAllowances([old!, other!], [added!]), [other, added]);
});
