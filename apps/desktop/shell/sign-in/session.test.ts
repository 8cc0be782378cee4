/*
 * Runs whole sessions against one shared cloud and a clock that is moved by hand. A test usually
 * signs in, then changes what the session meets: the saved file, the vault key, the provider's
 * answers or the time. It then looks at the tokens handed out, the states pushed, the refresh
 * tokens revoked and the file on disk. A further launch over the same file plays the next start of
 * the app, so what it reads back shows what was really saved.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, mkdir, readFile, rm, stat, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, beforeEach, type TestContext, test } from "node:test";
import { startCloud } from "cloud-stand-in";
import { BrivaneSignInError } from "./errors.ts";
import { onMemberLeft } from "./member-left.ts";
import type { SessionOptions } from "./session.ts";
import { createDesktopVaultKeyProvider, type SecureStorage } from "./storage/vault-key.ts";
import { temporaryFolder, until } from "./testing/fixtures.ts";
import { freePort } from "./testing/free-port.ts";
import { sessionScene } from "./testing/session-scene.ts";

const MINUTE = 60_000;
const TOKEN = "/oauth/token";
const FORCED = { forceRefresh: true };
/**
 * Compared strictly, so a state with an extra notice or browser key does not equal it.
 */
const SIGNED_OUT = { enabled: true, status: "signed_out", user: null };

const cloud = await startCloud();
after(() => cloud.stop());
// One test switches the cloud to a second member, which must not carry over into the next test.
beforeEach(() => cloud.switchMember("member-1"));

/**
 * Gives a session whose sign-in is done and saved. The pushes of that sign-in are dropped, so a
 * test sees only those that it causes itself.
 */
async function signedIn(t: TestContext, more: Partial<SessionOptions> = {}) {
  const scene = await sessionScene(t, cloud);
  const session = scene.launch(more);
  await session.signIn();
  session.pushes.length = 0;
  return { ...scene, session, file: scene.options.filePath };
}

/**
 * Seals nothing: the sealed bytes are the text itself, so the vault key's file can be tested
 * without a real keyring.
 */
const plainStorage: SecureStorage = {
  isAsyncEncryptionAvailable: async () => true,
  getSelectedStorageBackend: () => "gnome_libsecret",
  encryptStringAsync: async (text) => Buffer.from(text),
  decryptStringAsync: async (sealed) => ({ result: `${sealed}`, shouldReEncrypt: false }),
};
/**
 * Not an UnusableVaultKey, so the store takes it for a passing failure: it rethrows, keeps the
 * file and stays unloaded, and a later call can try again.
 */
const noKeyring = () => Promise.reject(new BrivaneSignInError("no-keyring", "No keyring."));
const refusal = (error: string) => async () => Response.json({ error }, { status: 400 });
/**
 * Lets the request through and lays the given fields over the JSON that comes back, so the rest of
 * the answer stays real.
 */
const changing = (fields: object) => async (send: () => Promise<Response>) =>
  Response.json({ ...((await (await send()).json()) as object), ...fields });

test("a member who never signed in never meets secure storage", async (t) => {
  // The missing file settles the matter before any key is asked for. If the key were asked for,
  // both calls below would reject.
  const session = (await sessionScene(t, cloud)).launch({ getVaultKey: noKeyring });
  assert.deepEqual(await session.getState(), SIGNED_OUT);
  assert.equal(await session.getAccessToken(), null);
});

test("a sign-in outlives a restart, in a private file that shows no token", async (t) => {
  const { session, launch, file, log } = await signedIn(t);
  const token = (await session.getAccessToken())!;
  const restarted = launch();
  assert.equal((await restarted.getState()).user?.name, "Ada Lind");
  assert.equal(await restarted.getAccessToken(), token);
  const text = await readFile(file, "utf8");
  assert.deepEqual(Object.keys(JSON.parse(text)), ["v", "iv", "tag", "data"]);
  // Looks for the token in the file's text, in its decoded data and in the log, since base64 alone
  // would hide a token that was not encrypted.
  assert.ok(!(text + Buffer.from(JSON.parse(text).data, "base64") + log.lines).includes(token));
  // The mask leaves the permission bits without the file type. Windows has no such bits to
  // compare.
  if (process.platform !== "win32") assert.equal((await stat(file)).mode & 0o777, 0o600);
});

const edit = async (file: string, change: (text: string) => string) =>
  writeFile(file, change(await readFile(file, "utf8")));

// Each row spoils the file of a finished sign-in, or launches with another key, as the last one
// does. All must end alike: signed out, one notice, one report and no file.
for (const [damage, spoil, more] of [
  ["cut off", (file) => truncate(file, 50)],
  ["of another version", (file) => edit(file, (text) => text.replace('"v":1', '"v":2'))],
  [
    "with a shortened tag",
    (file) => edit(file, (text) => text.replace(/("tag":".{16}).{8}/, "$1")),
  ],
  ["a folder", (file) => rm(file).then(() => mkdir(file))],
  ["sealed on another computer", async () => {}, { getVaultKey: async () => randomBytes(32) }],
] as [string, (file: string) => Promise<unknown>, Partial<SessionOptions>?][]) {
  test(`a saved sign-in that is ${damage} is discarded with a notice`, async (t) => {
    const { launch, file } = await signedIn(t);
    await spoil(file);
    const onSignedOut = t.mock.fn();
    const session = launch({ ...more, onSignedOut });
    // Two callers at once share one load, so the reason is reported once and the state is pushed
    // once.
    await Promise.all([session.getState(), session.getAccessToken()]);
    assert.deepEqual(session.pushes, [{ ...SIGNED_OUT, notice: "saved-sign-in-unreadable" }]);
    assert.equal(onSignedOut.mock.callCount(), 1);
    assert.ok(!existsSync(file));
  });
}

// Unlike damage, refused access leaves the file where it is, so a launch after the permissions are
// restored finds the member again.
test("a saved sign-in or key that is closed costs a notice, and both work again once opened", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const keyFile = join(await temporaryFolder(t), "key.bin");
  // Makes a new provider for each launch, as a restart would, so that no key held in memory hides
  // the closed key file.
  const launchVault = () =>
    createDesktopVaultKeyProvider({ filePath: keyFile, loadSafeStorage: () => plainStorage });
  const { launch, file } = await signedIn(t, { getVaultKey: launchVault() });
  for (const closed of [file, keyFile]) {
    await chmod(closed, 0);
    const { notice, status } = await launch({ getVaultKey: launchVault() }).getState();
    assert.deepEqual([notice, status], ["saved-sign-in-unreadable", "signed_out"]);
    await chmod(closed, 0o600);
    const opened = await launch({ getVaultKey: launchVault() }).getState();
    assert.equal(opened.status, "signed_in");
  }
});

test("without secure storage the file is kept for later, and sign-out still deletes it", async (t) => {
  const { launch, file, options } = await signedIn(t);
  // The session reads this variable at each call, so the test can repair secure storage while the
  // session runs.
  let getKey: () => Promise<Buffer> = noKeyring;
  const openExternal = () => assert.fail("no browser is needed");
  const session = launch({ getVaultKey: () => getKey(), openExternal });
  await assert.rejects(session.getState(), { kind: "no-keyring" });
  getKey = options.getVaultKey;
  // The failed load left the record unloaded, so this call reads the file again, finds the member
  // and needs no browser.
  assert.equal((await session.signIn()).status, "signed_in");

  // Deleting needs no key: sign-out swallows the failed load and removes the file unread. With no
  // record there is also no refresh token to revoke.
  assert.deepEqual(await launch({ getVaultKey: noKeyring }).signOut(), SIGNED_OUT);
  assert.ok(!existsSync(file));
});

test("the page hears that secure storage works again, and Sign in then opens the browser", async (t) => {
  const { launch, options } = await signedIn(t);
  let getKey: () => Promise<Buffer> = noKeyring;
  const session = launch({
    getVaultKey: () => getKey(),
    config: { ...options.config, callbackPort: await freePort() },
    openExternal: () => Promise.reject(new Error("the browser opens")),
  });
  await assert.rejects(session.getState(), { kind: "no-keyring" });
  getKey = options.getVaultKey;
  // A background call gets past the failure that getState reported. The store remembers that
  // failure, so this load announces the change although nobody asked for the state.
  await session.getAccessToken();
  assert.deepEqual(session.pushes, [await session.getState()]);
  // The record is loaded by now, so Sign in means a new attempt. In the test before, the call to
  // signIn loaded the record itself.
  await assert.rejects(session.signIn(), { message: "the browser opens" });
});

// A token lasts 60 minutes and is renewed in its last five: with 6 left it is kept, with 4 it is
// replaced. A caller who needs 10 minutes gets a new one at 8 left, and a forced call at 50.
for (const [leftMinutes, options, refreshes] of [
  [6, {}, 0],
  [4, {}, 1],
  [8, { minValidityMs: 10 * MINUTE }, 1],
  [50, FORCED, 1],
] as const) {
  test(`ten calls ${JSON.stringify(options)} with ${leftMinutes} minutes left refresh ${refreshes} times`, async (t) => {
    const scene = await signedIn(t);
    const before = await scene.session.getAccessToken();
    scene.clock.advance((60 - leftMinutes) * MINUTE);
    const calls = Array.from({ length: 10 }, () => scene.session.getAccessToken(options));
    // The set also holds the token from before, so its size is 1 without a refresh and 2 after one
    // that all ten calls shared.
    const tokens = new Set([before, ...(await Promise.all(calls))]);
    assert.deepEqual([scene.refreshes(), tokens.size], [refreshes, 1 + refreshes]);
    // The public state holds no token, so a refresh leaves it equal to the last one pushed and the
    // page hears nothing.
    assert.deepEqual(scene.session.pushes, []);
  });
}

test("a forced refresh within 30 seconds of the last is an ordinary request", async (t) => {
  const { session, clock, refreshes } = await signedIn(t);
  const first = await session.getAccessToken(FORCED);
  // One millisecond short of the gap the same token comes back. At exactly 30,000 the next forced
  // call refreshes again.
  clock.advance(29_999);
  assert.equal(await session.getAccessToken(FORCED), first);
  clock.advance(1);
  await session.getAccessToken(FORCED);
  // The last refresh now lies almost two hours ahead. That must not count as being within the gap,
  // or forced refreshes would stop until the clock caught up.
  clock.advance(-120 * MINUTE); // the system corrects its clock
  await session.getAccessToken(FORCED);
  assert.equal(refreshes(), 3);
});

// With these two answers the refresh token is of no more use, so the caller gets null instead of
// an error and the saved file goes.
for (const error of ["invalid_grant", "token_inactive"]) {
  test(`a refresh refused with ${error} signs out with a notice`, async (t) => {
    const { session, intercept, file } = await signedIn(t);
    intercept(TOKEN, refusal(error));
    assert.equal(await session.getAccessToken(FORCED), null);
    assert.deepEqual(session.pushes, [{ ...SIGNED_OUT, notice: "sign-in-expired" }]);
    assert.ok(!existsSync(file));
  });
}

// None of these says that the sign-in itself is over, so the call rejects while the record stays
// in use.
for (const [trouble, respond, expected] of [
  ["another refusal", refusal("slow_down"), { message: "Brivane token request failed: slow_down" }],
  [
    "a proxy's page",
    async () => new Response("<html>", { status: 502 }),
    { kind: "server-answer", message: /\(HTTP 502\)\.$/ },
  ],
  [
    "being offline",
    () => Promise.reject(new Error("net::ERR_INTERNET_DISCONNECTED")),
    { kind: "connection", host: new URL(cloud.signIn).host },
  ],
] as const) {
  test(`${trouble} fails the refresh and signs nobody out`, async (t) => {
    const { session, intercept } = await signedIn(t);
    intercept(TOKEN, respond);
    await assert.rejects(session.getAccessToken(FORCED), expected);
    assert.ok(await session.getAccessToken(FORCED));
    assert.deepEqual(session.pushes, []);
  });
}

test("while a refresh fails, a token that is still good is handed out", async (t) => {
  const { session, clock, intercept } = await signedIn(t);
  const token = await session.getAccessToken();
  // Arms the refusal anew before each request, so that every refresh tried below fails.
  function ask(options?: object) {
    intercept(TOKEN, refusal("slow_down"));
    return session.getAccessToken(options);
  }
  // Four minutes are left: few enough to try a refresh, yet the old token still serves a plain
  // call. It can't serve one that asks for ten minutes or forces a refresh. Five minutes later it
  // has expired, so the plain call fails too.
  clock.advance(56 * MINUTE);
  assert.equal(await ask(), token);
  await assert.rejects(ask({ minValidityMs: 10 * MINUTE }));
  await assert.rejects(ask(FORCED));
  clock.advance(5 * MINUTE);
  await assert.rejects(ask());
});

test("a provider that never answers fails in its time, and is asked anew", async (t) => {
  const scene = await signedIn(t);
  const hanging = scene.launch({ requestTimeoutMs: 20 });
  cloud.changeFaults("hang");
  t.after(() => cloud.changeFaults(""));
  for (const _ of [1, 2]) {
    await assert.rejects(hanging.getAccessToken(FORCED), { message: /connection \(timed out\)/ });
  }
  // One lookup belongs to the sign-in and one to each failed try: a lookup that failed is not
  // remembered, so the second try asks again.
  assert.equal(scene.requests.filter(({ path }) => path.includes("well-known")).length, 3);
});

test("rotated tokens are saved before the provider's keys arrive, or if they never do", async (t) => {
  const { session, launch, intercept, holdResponse, log } = await signedIn(t);
  const before = await session.getAccessToken();
  const keys = holdResponse("/oauth/keys");
  t.after(() => keys.release());
  // Not awaited, because this refresh hangs on the keys. The launches below read the file
  // meanwhile and see the new token there.
  void launch().getAccessToken(FORCED);
  await keys.arrived;
  await until(async () => (await launch().getAccessToken()) !== before);

  intercept("/oauth/keys", async () => new Response("", { status: 503 }));
  assert.ok(await launch().getAccessToken(FORCED));
  await until(() => /read it unchecked/.test(log.lines.at(-1)!));
});

test("a refresh for another member is refused and revoked, and changes nothing", async (t) => {
  const { session, intercept, revoked, file } = await signedIn(t);
  const before = await readFile(file, "utf8");
  // Only the payload matters here: its sub differs from that of the signed-in member.
  const id_token = `e30.${Buffer.from('{"sub":"other"}').toString("base64url")}.`;
  intercept(TOKEN, changing({ id_token, refresh_token: "theirs" }));
  await assert.rejects(session.getAccessToken(FORCED), /a token for a different user/);
  // The refresh token that came with the wrong user is revoked, and the member's own is left
  // alone.
  assert.deepEqual(revoked(), ["theirs"]);
  assert.equal(await readFile(file, "utf8"), before);
});

test("refreshed tokens that cannot be saved are used, and saved at a later try", async (t) => {
  const { launch, options, clock, file } = await signedIn(t);
  let getKey: () => Promise<Buffer> = options.getVaultKey;
  const session = launch({ getVaultKey: () => getKey() });
  // Loads the record while the key can still be had. From here on only saving needs secure
  // storage.
  await session.getState();
  const before = await readFile(file, "utf8");
  getKey = noKeyring;
  const token = await session.getAccessToken(FORCED);
  // The first timer tries the save again and fails, as storage is still closed. The next try is
  // then set a minute ahead.
  clock.fireNext();
  await until(() => clock.delays().includes(MINUTE));
  getKey = options.getVaultKey;
  clock.fireNext();
  await until(async () => (await readFile(file, "utf8")) !== before);
  assert.equal(await launch().getAccessToken(), token);
});

test("a sign-out during a refresh is not undone, and the new refresh token is revoked", async (t) => {
  const { session, holdResponse, revoked, file } = await signedIn(t);
  const held = holdResponse(TOKEN);
  const refreshing = session.getAccessToken(FORCED);
  // The cloud has already answered and issued new tokens, but the session has not received them
  // yet.
  const { refresh_token } = await held.arrived;
  await session.signOut();
  held.release();
  assert.equal(await refreshing, null);
  // The session's own sign-out revokes the former token first, so the late one comes last.
  assert.equal(revoked().at(-1), refresh_token);
  assert.deepEqual(session.pushes, [SIGNED_OUT]);
  assert.ok(!existsSync(file));
});

for (const outcome of ["succeeds", "is refused"]) {
  test(`a refresh that ${outcome} after another member signed in leaves that sign-in alone`, async (t) => {
    const { session, holdResponse, launch, revoked } = await signedIn(t);
    // The scene's fetch is held from here, so the other run below goes through the global one to
    // reach the cloud first.
    const held = holdResponse(TOKEN);
    // Another run of the app spends the refresh token first.
    if (outcome === "is refused") await launch({ fetchImpl: fetch }).getAccessToken(FORCED);
    const refreshing = session.getAccessToken(FORCED);
    const { refresh_token } = await held.arrived;
    cloud.switchMember("member-2");
    await session.signIn();
    const successor = await session.getAccessToken();
    held.release();

    // The first member's refresh ends after the second has signed in, and its caller gets the
    // token now in use, not the one it fetched.
    assert.equal(await refreshing, successor);
    // A late success brings tokens that nobody will use, so the refresh token among them is
    // revoked. A refusal brings none.
    assert.deepEqual(revoked(), outcome === "succeeds" ? [refresh_token] : []);
    assert.equal(await launch().getAccessToken(), successor);
    const { user, notice } = await session.getState();
    assert.deepEqual([user?.sub, notice], ["member-2", undefined]);
  });
}

test("sign-out deletes the file at once, waits for its hook at most 3 seconds, then revokes", async (t) => {
  // Never settles, so only the time limit can end the wait.
  const beforeSignOut = t.mock.fn((_token: string) => new Promise(() => {}));
  const { session, clock, revoked, file } = await signedIn(t, { beforeSignOut });
  const token = await session.getAccessToken();
  const signingOut = session.signOut();
  // The push follows the deletion of the file, so it marks the moment when sign-out is left
  // waiting for its hook.
  await until(() => session.pushes.length > 0);
  assert.deepEqual([existsSync(file), revoked(), clock.delays()], [false, [], [3000]]);
  assert.equal(beforeSignOut.mock.calls[0]?.arguments[0], token);
  clock.fireNext();
  assert.deepEqual(await signingOut, SIGNED_OUT);
  assert.equal(revoked().length, 1);
});

test("sign-out skips its hook when the access token has expired", async (t) => {
  const beforeSignOut = t.mock.fn(async () => {});
  const { session, clock } = await signedIn(t, { beforeSignOut });
  // The token expired a minute ago, so the hook could do nothing with it and no wait is begun.
  clock.advance(61 * MINUTE);
  await session.signOut();
  assert.equal(beforeSignOut.mock.callCount(), 0);
});

test("keep-fresh refreshes after 55 minutes, retries after one, and never without a pause", async (t) => {
  const rotated: string[] = [];
  const scene = await signedIn(t, { onAccessTokenRotated: (token) => rotated.push(token) });
  const { session, clock, intercept } = scene;
  await session.startKeepFresh();
  assert.deepEqual(clock.delays(), [55 * MINUTE]);

  intercept(TOKEN, refusal("server_error"));
  clock.fireNext();
  await until(() => clock.delays().length > 0);
  assert.deepEqual(clock.delays(), [MINUTE]);

  // Expiry less five minutes lies four minutes in the past, so the gap of 30 seconds after the
  // last refresh decides the delay.
  intercept(TOKEN, changing({ expires_in: 60 }));
  clock.fireNext();
  // The sign-in reported the first token and this refresh the second. The refused one reported
  // none.
  await until(() => rotated.length === 2);
  assert.deepEqual(clock.delays(), [30_000]);

  await session.signOut();
  assert.deepEqual(clock.delays(), []);
});

test("a quit waits until a refresh under way is saved", async (t) => {
  const { session, launch, holdResponse } = await signedIn(t);
  const { arrived, release } = holdResponse(TOKEN);
  void session.getAccessToken(FORCED);
  const { access_token } = await arrived;
  // The quit begins while the answer is held back, so it has to wait for both the answer and the
  // save before the next run reads the file.
  const nextRun = session.finishBeforeQuit().then(() => launch().getAccessToken());
  release();
  assert.equal(await nextRun, access_token);
});

test("a quit tries once more to save refreshed tokens that could not be saved", async (t) => {
  const { launch, options } = await signedIn(t);
  let getKey: () => Promise<Buffer> = options.getVaultKey;
  const session = launch({ getVaultKey: () => getKey() });
  await session.getState();
  getKey = noKeyring;
  const token = await session.getAccessToken(FORCED);
  getKey = options.getVaultKey;
  // No timer is fired here, so the save that the next launch finds can only come from the quit.
  await session.finishBeforeQuit();
  assert.equal(await launch().getAccessToken(), token);
});

test("a saved sign-in that is discarded during an attempt counts as its member's leaving", async (t) => {
  const { launch, options } = await sessionScene(t, cloud);
  await writeFile(options.filePath, "damaged");
  const [session, left] = [launch(), t.mock.fn()];
  onMemberLeft(session, left);
  assert.equal((await session.signIn()).status, "signed_in");
  // No user was pushed before, and the status is not signed_out during the attempt, so the notice
  // alone reveals the leaving. The count is open because one leaving may be told more than once.
  assert.ok(left.mock.callCount() > 0);
});
