/*
 * Runs the store of organisation skill copies against a simulated rail and a real temporary
 * folder, and checks what is left on disk. The simulated rail records each request in `asked`, the
 * listing as an empty string and a file as its path, so the tests can tell a copy that was reused
 * from one that was fetched. Its second argument can answer a request in the rail's place or, by
 * returning undefined, let the normal answer through. Which chats are running is a value that the
 * tests set, since it decides whether an old copy may go.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  stat,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { ORG_SKILL_MANIFEST } from "@ombrelay/skills/names";
import { writeOmbrelayAppConfig } from "../../../core/state/settings-documents.ts";
import { runServer } from "../../../testing/running-server.ts";
import { skillOnRail } from "../testing/skill-rail.ts";
import type { CopyLimits } from "./make-copy.ts";
import type { SkillOnRail } from "./rail-files.ts";
import { createOrgSkillCopies } from "./store.ts";
import { cleanOrgSkillCopiesAtStart } from "./upkeep.ts";

/**
 * One file for each way to get a mode: plain text isn't executable, `scripts/run.py` is by its
 * folder although it is empty, and `tool` is by its first line.
 */
const FILES = { "SKILL.md": "abc", "scripts/run.py": "", tool: "#!/bin/sh" };

async function store(t: TestContext, limits?: CopyLimits) {
  const root = await mkdtemp(join(tmpdir(), "org-skills-"));
  t.after(() => removeRetrying(root));
  // The store asks through a closure, so a test can replace `running` after the store was made.
  // Undefined stands for an engine that can't say which chats run.
  const engine: { running?: Set<string> } = { running: new Set() };
  const copies = createOrgSkillCopies({
    root,
    limits,
    runningSessions: async () => engine.running,
  });
  async function copy(skill: SkillOnRail, chat = "chat") {
    const outcome = await copies.ensureOrgSkillCopy(skill, chat);
    assert.ok(outcome.ok, JSON.stringify(outcome));
    return outcome.folder;
  }
  return { root, engine, copies, copy };
}

test("the folder digest is the one that the rail computes", () => {
  // Written out, so that it can't shift along with the code. The hashed text is `8:SKILL.md`, then
  // `64:` and the hex SHA-256 of the file.
  const digest = "3de1239b2ade55378fc7983458b01a82f9ef056e8d7993031df4f42165e91a5f";
  assert.equal(skillOnRail({ "SKILL.md": "abc" }).digest, digest);
});

test("a copy is fetched once, is read-only, and is made anew when it was changed", async (t) => {
  const { copy } = await store(t);
  const skill = skillOnRail(FILES);
  const [folder, same] = await Promise.all([copy(skill), copy(skill)]);
  // One listing and three files make four requests. Two separate copies would have made eight.
  assert.deepEqual([same, skill.asked.length], [folder, 4]);
  if (process.platform !== "win32") {
    // Only the owner's bits are compared, since the umask may clear the others.
    const modeOf = async (path: string) => (await stat(join(folder, path))).mode & 0o700;
    const modes = await Promise.all([...Object.keys(FILES), "scripts", "."].map(modeOf));
    assert.deepEqual(modes, [0o400, 0o500, 0o500, 0o500, 0o500]);
  }

  await chmod(folder, 0o755);
  await writeFile(join(folder, "cached.pyc"), "");
  await copy(skill);
  // The `.pyc` file is noise that `copyHolds` accepts, so just the listing is asked for again and
  // no file.
  assert.deepEqual(skill.asked.slice(4), [""]);

  await chmod(join(folder, "SKILL.md"), 0o644);
  // As long as the original, so only the file's digest can give the change away.
  await writeFile(join(folder, "SKILL.md"), "abd");
  assert.equal(await readFile(join(await copy(skill), "SKILL.md"), "utf8"), "abc");
  // Neither the folder that was filled nor the changed copy set aside may stay beside the new one.
  assert.equal((await readdir(dirname(folder))).length, 1);
});

test("a rail that sends something else than it named leaves nothing on disk", async (t) => {
  const { root, copies } = await store(t);
  const sending = (response: () => Response) =>
    skillOnRail(FILES, (path) => (path === "SKILL.md" ? response() : undefined));
  const relisted = skillOnRail(FILES);
  // The listed files no longer add up to the digest that the skill names.
  relisted.listing.files.pop();
  // "abd" has the listed size but another hash, while "abcd" exceeds the 3 bytes that may be read.
  // The 429 has no `retry-after`, so it isn't asked again. The path "../../out" is part of a
  // matching digest and fails only at the path check.
  for (const [skill, reason] of [
    [sending(() => new Response("abd")), "SKILL.md is not the file the rail listed"],
    [sending(() => new Response("abcd")), "SKILL.md is not the file the rail listed"],
    [
      sending(() => new Response("", { status: 429 })),
      "the rail answered 429 for /skill-files/bytes",
    ],
    [relisted, "the rail's folder is not the one the skill's answer named"],
    [skillOnRail({ "../../out": "" }), `"../../out" would leave the skill's folder`],
    [{ ...relisted, digest: "ABC" }, "the skill's answer named no folder digest"],
  ] as const) {
    assert.deepEqual(await copies.ensureOrgSkillCopy(skill, "chat"), { ok: false, reason });
    // Empty means that the skill's own folder is gone too, not just the one being filled.
    assert.deepEqual(await readdir(root), []);
  }
});

test("a busy rail is asked again, but not without end", async (t) => {
  const busy = () => new Response("", { status: 429, headers: { "retry-after": "0" } });
  const answers = [busy()];
  // The single busy answer meets the listing request. After it `pop` returns undefined, and the
  // rail answers normally.
  await (await store(t)).copy(skillOnRail(FILES, () => answers.pop()));

  const always = skillOnRail(FILES, busy);
  const limits = { concurrency: 4, perFileMs: 600, totalMs: 600 };
  assert.equal(
    (await (await store(t, limits)).copies.ensureOrgSkillCopy(always, "chat")).ok,
    false,
  );
  // The waits grow from 0 to 250 to 500 ms, so the requests start at about 0, 0 and 250 ms. A
  // fourth would be due at 750, after the limit of 600 has ended the wait.
  assert.ok(always.asked.length <= 3, `asked ${always.asked.length} times`);
});

test("an older or unlisted copy goes, but not while a chat that has it may be running", async (t) => {
  const { root, engine, copies, copy } = await store(t);
  engine.running = new Set(["first"]);
  const older = await copy(skillOnRail(FILES), "first");
  const between = Date.now();
  // Lets the clock pass `between`, so that the newer copy is certain to be handed out later than
  // that.
  while (Date.now() <= between + 1) await wait(1);
  const newer = await copy(skillOnRail({ "SKILL.md": "new" }), "second");
  const standing = () => [older, newer].map((folder) => existsSync(folder));
  assert.deepEqual(standing(), [true, true]);

  // While nobody knows which chats run, any copy might be in use, so even unlisted ones stay.
  engine.running = undefined;
  await copies.removeUnlisted([], Infinity);
  assert.deepEqual(standing(), [true, true]);
  engine.running = new Set();
  // Either form of the capability keeps the current copy. The older one goes although its skill is
  // listed.
  for (const capability of ["plugin:p:s", "skill:s"]) {
    await copies.removeUnlisted([capability], Infinity);
    assert.deepEqual(standing(), [false, true], capability);
  }
  // A catalogue asked for at `between` can't know of the newer copy, so its silence is no reason
  // to remove it.
  await copies.removeUnlisted([], between);
  assert.deepEqual(standing(), [false, true], "it was handed out after the catalogue was asked");
  await copies.removeUnlisted([], Infinity);
  assert.deepEqual(await readdir(root), []);
});

test("the copy that is handed out stays, whatever time an older one bears", async (t) => {
  const { copy } = await store(t);
  const older = await copy(skillOnRail(FILES));
  const future = new Date(Date.now() + 1e9);
  // `readManifest` takes this time as `namedAt`, so by time alone the older copy would count as
  // the current one for some eleven days.
  await utimes(join(older, ORG_SKILL_MANIFEST), future, future);
  const newer = await copy(skillOnRail({ "SKILL.md": "new" }));
  assert.deepEqual([older, newer].map(existsSync), [false, true]);
});

test("a copy that is being made when the member signs out is not kept", async (t) => {
  const { root, copies } = await store(t);
  // The root vanishes once during the listing request, after which `fill` creates it anew and only
  // its changed identity tells, and once while files are being fetched.
  for (const asked of ["", "SKILL.md"]) {
    const skill = skillOnRail(FILES, async (path) => {
      // As the desktop does at a sign-out.
      if (path === asked) await removeRetrying(root);
      return undefined;
    });
    assert.equal((await copies.ensureOrgSkillCopy(skill, "chat")).ok, false);
    // The root itself may be missing, which is as good as empty.
    assert.deepEqual(await readdir(root).catch(() => []), []);
  }
});

test("a start leaves only the bound organisation's finished copies", async (t) => {
  const { root, copy } = await store(t);
  const { config } = await runServer(t, { config: { orgSkillsRoot: root } });
  const startBoundTo = async (brivaneOrgId: string) => {
    await writeOmbrelayAppConfig(config, () => ({ brivaneOrgId }));
    await cleanOrgSkillCopiesAtStart(config);
  };
  const folder = await copy(skillOnRail(FILES));
  // Looks like a fill that was cut short. Only the pass at a start may remove it, since later it
  // could belong to a copy in progress.
  const leftover = join(dirname(folder), ".incoming-1");
  await mkdir(leftover);
  await startBoundTo("org");
  assert.deepEqual([existsSync(folder), existsSync(leftover)], [true, false]);
  t.mock.method(console, "warn", () => {});
  // A skill folder that can't be read must not keep the pass from removing the other
  // organisation's copy.
  await mkdir(join(root, "0"), { mode: 0 }); // closed to everybody but root
  await startBoundTo("another");
  assert.equal(existsSync(folder), false);
});
