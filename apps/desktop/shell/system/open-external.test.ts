/*
 * Drives openExternalUrl with a browser and a program starter that only record their calls, or
 * that fail or hang on demand. The cases follow a link's path: refused by its text, opened, failed
 * at once, or silent until the time limit and settled later. Console output is captured as well,
 * since a refusal must not log the address.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { type OpenExternalNeeds, openExternalUrl } from "./open-external.ts";

const LINK = "https://example.com/a%20b";
const FALLBACK = ["C:\\Windows\\System32\\rundll32.exe", ["url.dll,FileProtocolHandler", LINK]];

function setUp(t: TestContext, platform: NodeJS.Platform, more: Partial<OpenExternalNeeds> = {}) {
  const logged: string[] = [];
  for (const level of ["warn", "error"] as const) {
    t.mock.method(console, level, (...words: string[]) => logged.push(words.join(" ")));
  }
  const opened: string[] = [];
  const started: unknown[] = [];
  // Untidy on purpose: trimming and parsing turn it into LINK, with a lower-case scheme and the
  // inner space as %20.
  const open = (url = " HTTPS://example.com/a b ") =>
    openExternalUrl(url, {
      platform,
      env: {},
      openExternal: async (link) => void opened.push(link),
      startProgram: async (...command) => void started.push(command),
      ...more,
    });
  return { open, opened, started, logged };
}

const fail = (message: string) => () => Promise.reject(new Error(message));

test("only web and mail links are opened, and a refusal logs nothing but the scheme", async (t) => {
  const { open, opened, logged } = setUp(t, "win32");
  for (const url of ["javascript:secret()", "file:///secret", "other://secret", "a secret"]) {
    assert.deepEqual(await open(url), { ok: false, error: "unsupported scheme", tried: [] });
  }
  // Each hides the field differently. For example, "%252C%20attach=" decodes once to "%2C
  // attach=", where the remaining escape still counts as a separator before the spaces.
  for (const fields of [
    "?subject=a&attach=/secret",
    "?subject=a,attachment='/secret'",
    "%27,%61ttach=/secret",
    "?body=a%252C%20attach=/secret",
    "?body=a%0Aattach=/secret",
  ]) {
    // The empty default gives `error` a value even if the link were opened, as a success has no
    // such field.
    const { ok, error } = { error: "", ...(await open(`mailto:a@example.com${fields}`)) };
    assert.deepEqual([ok, error], [false, "attaches a file"], fields);
  }
  // Every address refused so far contains "secret", so one check covers all their log lines.
  assert.doesNotMatch(logged.join(), /secret/);
  assert.deepEqual(await open(), { ok: true, via: "main" });
  // Here "attachment=" follows a word and a space, so it is plain text of the body and the link is
  // opened.
  const mail = "mailto:a@example.com?body=Set%20attachment=none%20there";
  await open(mail);
  assert.deepEqual(opened, [LINK, mail]);
});

for (const { name, platform, more, result, started } of [
  {
    name: "Linux has no fallback",
    platform: "linux",
    result: { ok: false, error: "no browser", tried: ["main"] },
    started: [],
  },
  {
    name: "Windows starts its fallback",
    platform: "win32",
    result: { ok: true, via: "fallback" },
    started: [FALLBACK],
  },
  {
    name: "a fallback that cannot start is no success",
    platform: "win32",
    more: { startProgram: fail("no rundll32") },
    result: { ok: false, error: "no browser", tried: ["main", "fallback"] },
    started: [],
  },
  {
    name: "the test switch fails both ways",
    platform: "win32",
    more: { env: { OMBRELAY_SIMULATE_OPEN_EXTERNAL_FAILURE: "1" } },
    result: { ok: false, error: "simulated failure", tried: ["main", "fallback"] },
    started: [],
  },
] as const) {
  test(`when the link cannot be opened, ${name}`, async (t) => {
    // `more` comes last, so a row can replace the recording starter with a failing one. Its
    // `started` list then stays empty although the fallback was tried.
    const scene = setUp(t, platform, { openExternal: fail("no browser"), ...more });
    assert.deepEqual(await scene.open(), result);
    assert.deepEqual(scene.started, started);
  });
}

for (const [platform, later, fallbacks] of [
  ["win32", "opens", 0],
  ["win32", "fails", 1],
  ["win32", "hangs", 1],
  ["darwin", "fails", 0],
] as const) {
  test(`on ${platform}, a slow browser that then ${later} gets ${fallbacks} fallback`, async (t) => {
    // Only setTimeout is mocked. setImmediate stays real, so nextTurn can let pending promises
    // settle between the ticks.
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const browser = Promise.withResolvers<void>();
    const { open, started } = setUp(t, platform, { openExternal: () => browser.promise });
    const result = open();
    // The limit's timer already exists, because openExternalUrl runs up to its first wait before
    // `open` returns.
    t.mock.timers.tick(4_000);
    assert.deepEqual(await result, { ok: true, via: "main", timedOut: true });
    assert.deepEqual(started, []);

    if (later === "opens") browser.resolve();
    if (later === "fails") browser.reject(new Error("late"));
    await nextTurn();
    // The second wait began when the first ran out, so a browser that hangs gets its fallback only
    // now, after 24 seconds in all.
    t.mock.timers.tick(20_000);
    await nextTurn();
    // This changes nothing for a promise that is already settled. For the hanging browser it
    // checks that a late failure starts no second fallback.
    browser.reject(new Error("later still"));
    await nextTurn();
    assert.equal(started.length, fallbacks);
  });
}
