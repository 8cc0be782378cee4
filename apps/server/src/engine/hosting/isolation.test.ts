/*
 * Puts engines with known answers and known files before the isolation check and compares its
 * verdict. Tests of a whole start take an engine from `createEnginePlace`, turn it into the
 * check's input with `questions` and await `assertEngineIsolated`; those of single rules use
 * `judge`, which serves fixed answers over HTTP and returns the reasons as a list. Files and links
 * have to exist before the check runs, since it resolves real paths on disk. Versions noted for a
 * config file stay in effect for later checks of that file, so the last test depends on the order
 * of its calls.
 */
import assert from "node:assert/strict";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { serve } from "../../core/http/listener.ts";
import { enginePluginFiles } from "../configuration/plugin-files.ts";
import { noteWrittenEngineConfig } from "../configuration/written-versions.ts";
import {
  assertEngineIsolated,
  type EngineIsolationInput,
  engineIsolationReasons,
  readOurEngineConfig,
} from "./isolation.ts";
import { createEnginePlace, type EnginePlace } from "./testing/stand-in-engine.ts";

type Engine = Awaited<ReturnType<EnginePlace["start"]>>;

/**
 * Makes the parent folders first, since `writeFile` fails in a folder that doesn't exist.
 */
const write = async (file: string, text: string) => {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
};

/** The input that a start passes to the check. */
const questions = async (
  { roots, work, configFile }: EnginePlace,
  { url, username, password, isAlive }: Engine,
): Promise<EngineIsolationInput> => ({
  baseUrl: url,
  authorization: basicCredentials(username, password),
  directory: work,
  roots,
  ourConfig: await readOurEngineConfig(configFile),
  ourConfigFile: configFile,
  isAlive,
  waitMs: 60_000,
});

test("an engine that loaded only what the app gave it passes, once it answers", async (t) => {
  const place = await createEnginePlace(t);
  const { configRoot } = place.roots.engine;
  // Your content is on a drive that isn't connected.
  await mkdir(dirname(place.roots.content.root), { recursive: true });
  // This place resolves to nothing, so `isOwn` skips it, and the remaining places must be enough
  // for the engine to pass.
  await symlink("/no/such/drive", place.roots.content.root);
  // The settings below name neither this agent nor the command, so `foreignConfigKeys` can accept
  // them only by the names that `ownDefinitionNames` finds in the folder.
  await write(join(configRoot, "agents", "team", "review.md"), "You review.");
  await write(join(configRoot, "commands", "tidy.md"), "Tidy up.");
  await write(join(configRoot, "skills", "notes", "SKILL.md"), "---\nname: notes\n---\n");
  const settings = {
    agent: { helper: { prompt: "Help." } },
    plugin: enginePluginFiles().slice(0, 1),
    mcp: { company: { type: "remote", url: "http://127.0.0.1:1", enabled: false } },
  };
  await write(place.configFile, JSON.stringify(settings));
  // While the engine isn't ready, a failed connection or a 503 is asked again after a second, as
  // long as `isAlive` holds and the 60 seconds from `questions` last.
  const engine = await place.start({ faults: "starting=600" });
  await assertEngineIsolated(await questions(place, engine));
});

test("an engine that reads the member's own setup is refused by name and place", async (t) => {
  const said = t.mock.method(console, "error", () => {});
  const place = await createEnginePlace(t);
  const engine = await place.start({ faults: "foreign-skill,foreign-home" });
  // The order counts, because the message joins the reasons with spaces: `foreignIn` judges the
  // home before the skills.
  const reasons = [
    `The engine's home is ${homedir()}, not Plenvo's own (${place.roots.engine.home}).`,
    `The skill stranger came from ${join(homedir(), ".claude", "skills", "stranger", "SKILL.md")}.`,
  ];
  const message = `The engine was not kept apart from other OpenCode settings: ${reasons.join(" ")}`;
  await assert.rejects(assertEngineIsolated(await questions(place, engine)), {
    name: "EngineIsolationError",
    message,
    reasons,
    unanswered: false,
    exited: false,
  });
  // An engine that answered is logged as "the agent was not started"; one that didn't gets a
  // different text.
  assert.match(
    String(said.mock.calls[0]?.arguments[0]),
    /^\[engine-isolation\] the agent was not /,
  );
});

test("an engine that stops while it is asked is refused as one that stopped", async (t) => {
  t.mock.method(console, "error", () => {});
  const place = await createEnginePlace(t);
  const engine = await place.start({ faults: "starting=60000,crash-after=100" });
  // A failed request is retried only while `isAlive` holds, so the stop ends the wait early and
  // sets `exited`. The pattern stops at the bracket because the network error after it can vary.
  await assert.rejects(assertEngineIsolated(await questions(place, engine)), {
    message: /: The engine stopped before it said what it loaded \(/,
    unanswered: true,
    exited: true,
  });
});

test("an engine that hangs is refused in the end", { timeout: 60_000 }, async (t) => {
  const { roots } = await createEnginePlace(t);
  const answers = { "GET /path": {}, "GET /config": () => {}, "GET /skill": [] };
  const { baseUrl } = await startRecordingEngine(t, answers);
  // With no `waitMs` and no `isAlive`, the first timeout is final. Without the 50 ms, a single
  // request could take five minutes, longer than the test's own limit.
  const input = { baseUrl, roots, ourConfig: {}, answerWaitMs: 50 };
  assert.match(
    (await engineIsolationReasons(input)).join(),
    /could not say .*\(no answer in time\)/,
  );
});

/**
 * A number stands for a bare status, a string for a raw body, and anything else is sent as JSON.
 */
type Answers = { path?: unknown; config?: unknown; skill?: unknown };

/** Runs the check against an engine with these responses. The default responses pass. */
async function judge(t: TestContext, place: EnginePlace, answers: Answers, ourConfig = {}) {
  const { roots, configFile } = place;
  // The spread comes last, so a given answer replaces the whole default for its path.
  const all: Answers = { path: { home: roots.engine.home }, config: {}, skill: [], ...answers };
  const { port, stop } = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch: ({ url }) => {
      // "/config?directory=x" gives "config": the query plays no part in choosing the answer.
      const answer = all[new URL(url).pathname.slice(1) as keyof Answers];
      return typeof answer === "number"
        ? new Response(null, { status: answer })
        : new Response(typeof answer === "string" ? answer : JSON.stringify(answer));
    },
  });
  // Each call starts a server of its own on a free port, and all of them run until the test ends.
  t.after(stop);
  const baseUrl = `http://127.0.0.1:${port}`;
  // Without `waitMs` the time for retries is over at once, so even a 503 is reported after one
  // attempt.
  const input = { baseUrl, roots, ourConfig, ourConfigFile: configFile, isAlive: () => true };
  return engineIsolationReasons(input);
}

test("an engine that doesn't say what it loaded is refused", async (t) => {
  const place = await createEnginePlace(t);
  for (const { answers, why } of [
    { answers: { config: 503 }, why: "GET /config answered 503" },
    { answers: { skill: 401 }, why: "GET /skill answered 401" },
    { answers: { path: "<html>" }, why: "GET /path answered no JSON" },
    { answers: { config: [] }, why: "GET /config answered no settings" },
    { answers: { skill: {} }, why: "GET /skill answered no list" },
  ]) {
    const reasons = await judge(t, place, answers);
    assert.deepEqual(reasons, [`The engine could not say what it loaded (${why}).`]);
  }
  // An answer without a home still counts as an answer, so this is a finding about the home and
  // not a failure to say what was loaded.
  assert.match((await judge(t, place, { path: {} })).join(), /^The engine's home is unknown, /);
});

test("skills and plugins are judged by where they really lie", async (t) => {
  const place = await createEnginePlace(t);
  const { machineRoot, content } = place.roots;
  const linked = join(machineRoot, "linked");
  // By its text the link lies in the app's folder, but it leads to the work folder outside it.
  await symlink(place.work, linked);
  const skills = (...locations: string[]) => locations.map((location) => ({ name: "s", location }));
  assert.deepEqual(
    await judge(t, place, { skill: skills("<built-in>", join(content.root, "new", "SKILL.md")) }),
    [],
  );
  // The second path only shares its beginning with the root: "/m-other" starts with "/m" but
  // doesn't lie in it.
  const outside = [join(linked, "SKILL.md"), `${machineRoot}-other/SKILL.md`];
  assert.equal((await judge(t, place, { skill: skills(...outside) })).length, 2);

  const added = join(place.work, "added.ts");
  // The first is listed as a path but loaded as a file address, and `idOf` makes the two equal.
  // The second matches by name despite its options. The third isn't listed, but lies in the app's
  // folder.
  const loaded = [
    pathToFileURL(added).href,
    ["listed", {}],
    pathToFileURL(`${machineRoot}/p.ts`).href,
  ];
  const listed = { plugin: [added, "listed"] };
  assert.deepEqual(await judge(t, place, { config: { plugin: loaded } }, listed), []);
  // A plain name has no file that could lie in an own folder, so only a listing could explain it.
  assert.deepEqual(await judge(t, place, { config: { plugin: [...loaded, "stranger"] } }, listed), [
    "The plugin stranger did not come from Plenvo's own folders.",
  ]);
});

test("settings are the app's own when one version that it wrote explains them all", async (t) => {
  const place = await createEnginePlace(t);
  const config = {
    $schema: "any",
    username: "any",
    permission: { bash: "ask", edit: { b: 1, a: 2 } },
    agent: { build: { prompt: "Build.", mode: "primary" } },
    mcp: { company: { enabled: true } },
  };
  // The order of keys in `edit` makes no difference; `bash` does. `share` raises nothing, since
  // only keys that the engine loaded are looked up.
  const now = {
    permission: { edit: { a: 2, b: 1 }, bash: "allow" },
    agent: { build: { prompt: "Other." } },
    share: "manual",
  };
  const foreign = ["permission", "agent.build.prompt", "mcp.company"].map(
    (key) => `The setting ${key} did not come from Plenvo's own config.`,
  );
  assert.deepEqual(await judge(t, place, { config }, now), foreign);

  // Each of the two explains a part; together they would let foreign settings through.
  const { mcp, ...others } = config;
  for (const part of [{ mcp }, others]) {
    noteWrittenEngineConfig(place.configFile, JSON.stringify(part));
  }
  // The reasons are still those for `now`, because the current settings come first among the
  // versions and only the first list is reported.
  assert.deepEqual(await judge(t, place, { config }, now), foreign);
  const edit = { a: 2, b: 1 };
  // An empty `company` is enough: entries under `mcp` are matched by name alone, and for agents
  // only the prompt is compared as well.
  const whole = { ...config, permission: { edit, bash: "ask" }, mcp: { company: {} } };
  noteWrittenEngineConfig(place.configFile, JSON.stringify(whole));
  // `now` still leaves three keys unexplained, but one version with none left is enough to pass.
  assert.deepEqual(await judge(t, place, { config }, now), []);
});
