import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { after, type TestContext, test } from "node:test";
import type { OpenExternalResult } from "@ombrelay/types/desktop/system";
import { startCloud } from "cloud-stand-in";
import { createSignInChannels } from "../channels.ts";
import { BrivaneSignInError } from "../errors.ts";
import type { SessionOptions } from "../session.ts";
import { until } from "../testing/fixtures.ts";
import { sessionScene } from "../testing/session-scene.ts";
import { startLoopbackCallback } from "./loopback-callback.ts";
import { listenOnLoopback } from "./loopback-server.ts";

/**
 * Started while the module loads, not in a hook, because the table of bad answers below reads the
 * cloud's address when it defines its tests.
 */
const cloud = await startCloud();
after(() => cloud.stop());

/** A session whose browser only notes what it is asked to open. */
async function withIdleBrowser(t: TestContext, more: Partial<SessionOptions> = {}) {
  const scene = await sessionScene(t, cloud);
  const browser = {
    opened: [] as string[],
    result: { ok: true, via: "main" } as OpenExternalResult,
  };
  // The result is read at each opening, so a test can change it between two. The overrides come
  // last and so win over this browser.
  const session = scene.launch({
    async openExternal(url) {
      browser.opened.push(url);
      return browser.result;
    },
    ...more,
  });
  const port = scene.options.config.callbackPort;
  const channels = createSignInChannels({ session, log: scene.log });
  return {
    ...scene,
    session,
    browser,
    port,
    // Goes through the channel, so a failure comes back as an object with ok false, where
    // session.signIn rejects.
    signInFromPage: (...args: unknown[]) => channels["ombrelay:brivane-auth:signIn"](null, ...args),
    opened: async () => until(() => browser.opened.length > 0).then(() => browser.opened[0]!),
    knock: (target: string) => fetch(`http://127.0.0.1:${port}${target}`),
  };
}

test("two presses are one attempt, and only the answer with its state ends it", async (t) => {
  const bringToFront = t.mock.fn();
  const scene = await withIdleBrowser(t, { bringToFront, openHere: true });
  const { session, knock, log } = scene;
  // The second press joins the attempt of the first and its options are dropped. That is why the
  // URL below has no "screen" parameter and the pages are in Swedish.
  const presses = Promise.all([
    session.signIn({ language: "sv" }),
    session.signIn({ create: true }),
  ]);
  const url = await scene.opened();
  assert.equal(
    [...new URL(url).searchParams.keys()].join(" "),
    "response_type client_id redirect_uri scope state nonce code_challenge code_challenge_method audience",
  );

  // One answer has a wrong state and the other has none. Neither may end the attempt, even though
  // the first reports an error.
  for (const target of ["/callback?state=x&error=access_denied", "/callback?code=<b>"]) {
    const stray = await knock(target);
    assert.equal(stray.status, 400);
    // A button would lead nowhere before the sign-in.
    assert.match(await stray.text(), /Svaret hörde inte[^<]*<\/p><\/main>/);
  }
  assert.equal(log.lines.filter((line) => line.includes("unexpected state")).length, 1);
  assert.equal((await knock("/callback/open")).status, 404);

  assert.match(await scene.browse(url), /Du är inloggad.*href="\/callback\/open"/s);
  const [first, second] = await presses;
  assert.deepEqual(first, second);
  // The record is announced while the attempt is still current, hence "signed_in opened". Clearing
  // the attempt afterwards gives the last push, without a browser state.
  assert.deepEqual(
    session.pushes.map(({ status, browser }) => `${status} ${browser}`),
    ["signing_in opening", "signing_in opened", "signed_in opened", "signed_in undefined"],
  );
  assert.match(await scene.browse(url), /redan klar/);
  assert.equal((await knock("/callback/open")).status, 204);
  // The app comes forward once when the sign-in succeeds and once for the button's request. Both
  // presses together opened one browser.
  assert.deepEqual([bringToFront.mock.callCount(), scene.browser.opened.length], [2, 1]);
  assert.ok(!log.lines.join().includes(new URL(url).searchParams.get("state")!));
});

test("a refusal in the browser fails the attempt, and the next one gets the lingering port", async (t) => {
  const { signInFromPage, opened, knock, log, launch, session, browser, browse } =
    await withIdleBrowser(t);
  const attempt = signInFromPage("en", { create: true });
  const query = new URL(await opened()).searchParams;
  assert.equal(query.get("screen"), "signup");
  const target = `/callback?state=${query.get("state")}&error=access_denied`;
  assert.equal((await knock(target)).status, 400);
  const message = "Brivane sign-in failed: access_denied";
  assert.deepEqual(await attempt, { ok: false, error: { message } });
  assert.equal(log.lines.at(-1), `[brivane-auth] sign-in failed: ${message}`);
  assert.match(await (await knock(target)).text(), /has already ended/);

  // Without this, opened() would return the first attempt's URL at once, and its state is already
  // spent.
  browser.opened.length = 0;
  const next = session.signIn();
  await browse(await opened());
  await next;
  // A newly launched session is signed in only if the record was really saved.
  assert.equal((await launch().getState()).status, "signed_in");
});

test("a browser that does not open leaves the attempt waiting for Open again or Copy link", async (t) => {
  const copied: string[] = [];
  const { session, browser, log } = await withIdleBrowser(t, {
    writeClipboard: (text) => copied.push(text),
  });
  browser.result = { ok: false, error: "none", tried: ["main", "fallback"] };
  void session.signIn();
  // No URL exists this early, so there is nothing to copy yet.
  assert.equal(await session.copySignInLink(), false);
  await until(() => session.pushes.at(-1)?.browser === "not-opened");
  assert.match(log.lines.at(-1)!, /could not open the browser; tried: main path, fallback$/);
  assert.equal(await session.copySignInLink(), true);
  browser.result = { ok: true, via: "fallback" };
  assert.equal((await session.openBrowserAgain()).browser, "opened");
  // Opening again reuses the attempt's URL, so the copied link and both openings carry the same
  // state.
  assert.deepEqual(browser.opened, [copied[0], copied[0]]);
});

test("Cancel ends the attempt quietly and frees the port at once", async (t) => {
  const { session, opened, port } = await withIdleBrowser(t);
  const attempt = session.signIn();
  await opened();
  assert.equal(session.cancelSignIn().status, "signed_out");
  // Done before the attempt is awaited: the abort itself has to close the listener.
  (await listenOnLoopback(port, () => {})).close();
  assert.deepEqual(await attempt, { enabled: true, status: "signed_out", user: null });
});

test("Cancel during discovery opens no browser", async (t) => {
  const { session, holdResponse, browser } = await withIdleBrowser(t);
  const held = holdResponse("/.well-known/openid-configuration");
  const attempt = session.signIn();
  await held.arrived;
  session.cancelSignIn();
  // The attempt notices the abort only once discovery has answered, and stops before it makes a
  // URL.
  held.release();
  assert.equal((await attempt).status, "signed_out");
  assert.deepEqual(browser.opened, []);
});

for (const action of ["cancelSignIn", "signOut"] as const) {
  test(`${action} during the token request saves nothing and revokes what came`, async (t) => {
    const { launch, holdResponse, revoked, options } = await sessionScene(t, cloud);
    const session = launch();
    const held = holdResponse("/oauth/token");
    const attempt = session.signIn();
    const { refresh_token } = await held.arrived;
    await session[action]();
    held.release();
    // Both ways call off the save and throw inside the attempt. Only cancelling aborts its signal,
    // which makes runToEnd swallow the error; after a sign-out the caller gets it.
    if (action === "signOut") await assert.rejects(attempt, /Signed out while Brivane sign-in/);
    else assert.equal((await attempt).status, "signed_out");
    assert.deepEqual([revoked(), existsSync(options.filePath)], [[refresh_token], false]);
  });
}

test("a taken port and missing secure storage fail by their kind before a browser opens", async (t) => {
  const busy = await withIdleBrowser(t);
  t.after((await listenOnLoopback(busy.port, () => {})).close);
  const message = `Port ${busy.port} is in use; Brivane sign-in needs it free.`;
  assert.deepEqual(await busy.signInFromPage(), {
    ok: false,
    error: { message, kind: "port-busy" },
  });
  assert.equal(busy.log.lines.length, 1);

  // The vault key is asked for before discovery and the listener, so this failure comes before any
  // browser opens.
  const getVaultKey = () => Promise.reject(new BrivaneSignInError("no-keyring", "No keyring."));
  const locked = await withIdleBrowser(t, { getVaultKey });
  await assert.rejects(locked.session.signIn(), { kind: "no-keyring" });
  assert.deepEqual([...busy.browser.opened, ...locked.browser.opened], []);
});

/**
 * Root may bind low ports, so the refusal would not come. The value is either false or the reason
 * that the test runner shows.
 */
const skip =
  (process.platform !== "linux" || process.getuid?.() === 0) && "needs a port that it may not take";

test("a port that the system keeps for itself counts as taken", { skip }, async () => {
  const log = { info() {}, warn() {} };
  // Linux refuses port 1 to ordinary users with a permission error, not an "in use" error, and
  // both must give the same kind.
  await assert.rejects(startLoopbackCallback({ port: 1, state: "", log }), { kind: "port-busy" });
});

test("a sign-in that finds the disk full says so", async (t) => {
  // The error has no message of its own, so the text must come from its code.
  const getVaultKey = () => Promise.reject(Object.assign(new Error(), { code: "ENOSPC" }));
  const { signInFromPage } = await withIdleBrowser(t, { getVaultKey });
  assert.match(JSON.stringify(await signInFromPage()), /"message":"The disk is full\./);
});

test("a sign-in that nobody finishes times out and frees the port", async (t) => {
  const { session, port } = await withIdleBrowser(t, { timeoutMs: 1 });
  await assert.rejects(session.signIn(), { kind: "timed-out" });
  (await listenOnLoopback(port, () => {})).close();
});

// Each body passes the checks before the one it is meant to fail: the second has the right issuer
// but no endpoint, and the fourth has an access token but no ID token.
for (const [path, body, message] of [
  ["/.well-known/openid-configuration", { issuer: "https://other.example/" }, /unexpected issuer/],
  ["/.well-known/openid-configuration", { issuer: cloud.signIn }, /missing authorization_endpoint/],
  ["/oauth/token", {}, /had no access_token/],
  ["/oauth/token", { access_token: "a" }, /malformed id_token/],
  ["/oauth/keys", { keys: {} }, /key set is malformed/],
] as const) {
  test(`${path} answering ${JSON.stringify(Object.keys(body))} fails with ${message}`, async (t) => {
    const { launch, intercept, options } = await sessionScene(t, cloud);
    intercept(path, async () => Response.json(body));
    await assert.rejects(launch().signIn(), message);
    assert.ok(!existsSync(options.filePath));
  });
}

test("a build without a client id has no sign-in", async (t) => {
  const { launch, options } = await sessionScene(t, cloud);
  const session = launch({ config: { ...options.config, enabled: false } });
  assert.deepEqual(await session.getState(), { enabled: false, status: "signed_out", user: null });
  await assert.rejects(session.signIn(), /is not configured/);
});
