/*
 * Drives the handlers of createUpdater as the window's page would, against a fake client that
 * answers from memory and real feeds that keep their channel in a temporary folder. scene() builds
 * a fresh updater for each case and hands out the fake client, so that a test can change the offer
 * or replace a method between two calls. The fakes write to one shared list of steps, which shows
 * what ran and in which order. Order matters in the tests too: a download stays in the updater's
 * state, and later checks, channel changes and installs act on it.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { UpdateClient } from "./client.ts";
import { createFeeds } from "./feeds.ts";
import { createUpdater, type UpdaterNeeds } from "./updater.ts";

const FEED = "https://feed.example";
/**
 * Compares just the fields that are named, so an answer may hold more, such as the feed's address.
 */
const has = assert.partialDeepStrictEqual;
/**
 * The default name carries this edition's prefix, since updateFilesProblem would refuse the update
 * otherwise.
 */
const release = (version: string, url = `brivane-work-${version}.AppImage`) => ({
  version,
  files: [{ url }],
});

function scene(t: TestContext, given: Partial<UpdaterNeeds> & { currentVersion?: string } = {}) {
  t.mock.method(console, "warn", () => {});
  const folder = mkdtempSync(join(tmpdir(), "updater-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const { platform = "linux", currentVersion = "1.0.0" } = given;
  const steps: string[] = [];
  // Both files must exist, because the updater looks for them on the disk before it installs.
  // Tests delete one of them to reach the refusals.
  const downloaded = join(folder, "new.AppImage");
  writeFileSync(downloaded, "");
  const appImage = join(folder, "app.AppImage");
  writeFileSync(appImage, "");
  const client = Object.assign(new EventEmitter(), {
    offer: release("1.1.0"),
    isOffered: true,
    autoInstallOnAppQuit: true,
    setFeedURL() {},
    async checkForUpdates() {
      steps.push("check");
      return { updateInfo: client.offer, isUpdateAvailable: client.isOffered };
    },
    async downloadUpdate() {
      client.emit("update-downloaded", client.offer);
      return [downloaded];
    },
    // The two words keep the ways to install apart: "install" comes from installAtQuit, "restart"
    // from installAndRestart.
    install: () => steps.push("install"),
    quitAndInstall: () => steps.push("restart"),
  });
  const config = { stable: FEED, alpha: `${FEED}/alpha`, releaseDownloadBase: FEED };
  const { channels, installAtQuit } = createUpdater({
    platform,
    env: { APPIMAGE: appImage },
    isPackaged: true,
    identity: { ...APP_IDENTITY, linuxPackageInstall: null },
    feeds: createFeeds({ config, platform, currentVersion, channelFile: join(folder, "channel") }),
    loadClient: async () => client as unknown as UpdateClient,
    nextLaunch: {
      rememberUpdateForNextLaunch: async (_update, isPinned) =>
        void steps.push(`pinned: ${isPinned}`),
      forgetUpdate: async () => void steps.push("forget"),
    },
    ...(platform === "darwin" && {
      installAgent: {
        enableInPlaceBundleWrites: async () => {},
        // Noted as a step because both download and takeBack call it, and a test counts the two.
        cleanStaleUpdaterState: async () => void steps.push("clean"),
      },
    }),
    verifyAppImage: async () => {},
    onProgress() {},
    mayQuit: () => true,
    beforeInstall: async () => void steps.push("shut down"),
    relaunch: () => steps.push("relaunch"),
    ...given,
  });
  return {
    client,
    steps,
    downloaded,
    appImage,
    installAtQuit,
    // The handlers get the event first and don't use it, so null will do.
    setChannel: (channel: string) => channels["ombrelay:updater:setChannel"](null, channel),
    check: (...args: unknown[]) => channels["ombrelay:updater:check"](null, args[0], args[1]),
    download: channels["ombrelay:updater:download"],
    install: channels["ombrelay:updater:installAndRestart"],
  };
}

test("a verified AppImage installs at an orderly quit, until the channel changes", async (t) => {
  const app = scene(t);
  assert.deepEqual(await app.download(), { ok: true });
  has(await app.check(), { available: true, downloaded: true, latestVersion: "1.1.0" });
  // An exit code other than 0 isn't an orderly quit, so this call adds no step and the next one
  // adds "install".
  app.installAtQuit(1);
  app.installAtQuit(0);
  assert.deepEqual(app.steps.splice(0), ["check", "check", "install"]);

  // The failure clears what the last check found but not the download, so the quit after it still
  // installs. The mock notes no "check", which leaves "install" alone in the list.
  t.mock.method(app.client, "checkForUpdates").mock.mockImplementationOnce(async () => {
    app.client.emit("error", new Error("Offline"));
    throw new Error("Offline");
  });
  has(await app.check(), { available: false });
  app.installAtQuit(0);
  // The answer still names the stable channel here, yet setChannel takes the download back
  // whatever channel results, and the last quit installs nothing.
  has(await app.setChannel("alpha"), { channel: "stable" });
  app.installAtQuit(0);
  assert.deepEqual(app.steps, ["install"]);
});

test("an AppImage installs neither while it is verified nor after it was refused", async (t) => {
  const verifyAppImage = t.mock.fn(async () => {});
  const app = scene(t, { verifyAppImage });
  await app.download();
  // An accepted download comes first, so there is something that could be installed by mistake.
  // download() clears it before the client fetches the file again, and so the quit during the
  // verification finds nothing.
  verifyAppImage.mock.mockImplementation(async () => {
    app.installAtQuit(0);
    throw new Error("Refused.");
  });
  assert.deepEqual(await app.download(), { ok: false, reason: "Refused." });
  app.installAtQuit(0);
  has(await app.install(), { reason: "update-not-downloaded" });
  assert.deepEqual([app.steps, app.client.autoInstallOnAppQuit], [["check"], false]);
});

// macOS is used because the client there installs at the quit by itself, so autoInstallOnAppQuit
// would be true if the update weren't taken back. download() compares the channel before and after
// the transfer, and throws when they differ.
test("a channel change during the download takes the update back", async (t) => {
  const app = scene(t, { platform: "darwin" });
  app.client.downloadUpdate = async () => {
    await app.setChannel("alpha");
    return [app.downloaded];
  };
  has(await app.download(), { ok: false });
  assert.equal(app.client.autoInstallOnAppQuit, false);
  has(await app.install(), { reason: "update-not-downloaded" });
});

for (const { error, reason } of [
  { error: Object.assign(new Error(), { code: "ENOSPC" }), reason: /^The disk is full\./ },
  { error: new TypeError("terminated"), reason: /^The update server couldn't be reached/ },
  { error: new Error("sha512 checksum mismatch, expected a, got b"), reason: /^The .* damaged\./ },
  { error: new Error("New version 2 is not signed by the owner"), reason: /^The .* damaged\./ },
]) {
  test(`a download that fails with "${error.message}" says what to do`, async (t) => {
    const app = scene(t);
    app.client.downloadUpdate = () => Promise.reject(error);
    const answer = await app.download();
    // An answer without a reason becomes an empty text, which none of the patterns matches, so a
    // download that succeeds fails the test.
    assert.match("reason" in answer ? answer.reason : "", reason);
  });
}

test("an alpha version isn't installed at the quit once a check has gone back to the stable channel", async (t) => {
  const app = scene(t, { platform: "darwin" });
  app.client.offer = release("1.1.0-alpha.1", "brivane-work-1.1.0-alpha.1.dmg");
  await app.check("alpha");
  assert.deepEqual(await app.download(), { ok: true });
  // Naming the channel that is already set must not take the download back. The switch to stable
  // below does, before the feed is even asked.
  await app.check("alpha");
  assert.equal(app.client.autoInstallOnAppQuit, true);
  app.client.offer = release("1.0.0", "brivane-work-1.0.0.dmg");
  has(await app.check("stable"), { available: false });
  assert.equal(app.client.autoInstallOnAppQuit, false);
});

test("on Windows an earlier run's failed installer isn't forgotten when the channel is set again", async (t) => {
  const app = scene(t, { platform: "win32" });
  // Nothing was downloaded in this run, so takeBack leaves the record alone: it may say that an
  // installer was tried, and without it the same one would be started again. After the download
  // below, the record is this run's own and is forgotten.
  await app.setChannel("stable");
  assert.deepEqual(app.steps, []);
  await app.download();
  await app.setChannel("stable");
  assert.deepEqual(app.steps, ["check", "pinned: false", "forget"]);
});

test("a download that stalls ends with a reason, and the next one works", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const app = scene(t);
  const { promise, reject } = Promise.withResolvers<string[]>();
  // The pending download settles through this call alone, so an answer shows that the connections
  // were closed.
  const closeAllConnections = t.mock.fn(async () => reject(new Error("net::ERR_ABORTED")));
  Object.assign(app.client, { netSession: { closeAllConnections } });
  t.mock.method(app.client, "downloadUpdate").mock.mockImplementationOnce(() => {
    // Three progress events with 59 seconds after each make 177 seconds without an end, so the
    // limit runs from the last progress and not from the start. One more second makes 60 silent
    // ones and ends the download.
    for (const percent of [1, 2, 3]) {
      app.client.emit("download-progress", { percent });
      t.mock.timers.tick(59_000);
    }
    assert.equal(closeAllConnections.mock.callCount(), 0);
    t.mock.timers.tick(1000);
    return promise;
  });
  const reason = "The download of the update stalled. Try again later.";
  assert.deepEqual(await app.download(), { ok: false, reason });
  assert.deepEqual(await app.download(), { ok: true });
});

test("a check that gets no answer fails without the download in another window", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const app = scene(t);
  // With an update already found, download() goes to the client without asking the feed, so the
  // only check that hangs is the one below.
  await app.check();
  const { promise, resolve } = Promise.withResolvers<string[]>();
  const closeAllConnections = t.mock.fn(async () => {});
  Object.assign(app.client, { netSession: { closeAllConnections } });
  const downloadUpdate = t.mock.method(app.client, "downloadUpdate", () => promise);
  const download = app.download();
  // Waits until the download has reached the client. setImmediate still runs, since the mocked
  // clock replaces setTimeout alone.
  while (downloadUpdate.mock.callCount() === 0) await setImmediate();

  const asked = t.mock.method(app.client, "checkForUpdates", () => new Promise<never>(() => {}));
  const check = app.check();
  while (asked.mock.callCount() === 0) await setImmediate();
  t.mock.timers.tick(30_000);
  const reason = "The update feed did not answer in time. Try again later.";
  has(await check, { available: false, reason });
  // The check and the download share the session, so closing its connections now would break the
  // download too. They are closed once the download has ended.
  assert.equal(closeAllConnections.mock.callCount(), 0);
  resolve([app.downloaded]);
  assert.deepEqual(await download, { ok: true });
  await setImmediate();
  assert.equal(closeAllConnections.mock.callCount(), 1, "the pending check is ended");
});

test("a release that came out after the download is installed in its place", async (t) => {
  const app = scene(t);
  await app.download();
  app.client.offer = release("1.2.0");
  // The install asks the feed again, finds 1.2.0 above the downloaded 1.1.0 and stops. That check
  // also stores 1.2.0 as found, so the next download fetches it without another question.
  assert.deepEqual(await app.install(), { ok: false, reason: "newer-update", version: "1.2.0" });
  await app.download();
  assert.deepEqual(await app.install(), { ok: true });
});

test("a newer release that is rolled out to others first is in nobody's way", async (t) => {
  const app = scene(t);
  await app.download();
  Object.assign(app.client, { offer: release("1.2.0"), isOffered: false });
  // An update that isn't offered leaves nothing found, so there is no newer version to stop for
  // and 1.1.0 is installed.
  assert.deepEqual(await app.install(), { ok: true });
  has(await app.check(), { available: false, latestVersion: "1.2.0" });
  has(await app.download(), { reason: "No update available." });
});

// The app runs 1.0.0 and has downloaded 1.2.0. Without a target, a feed at 1.0.0 is lower than the
// download and takes it back. With a target, the download is compared with it before the feed is
// applied, which matters for 1.0.0: the feed throws for a target that isn't newer than the
// installed version.
for (const [what, version, target] of [
  ["was withdrawn", "1.0.0"],
  ["the organisation replaced by another", "1.1.0", "1.1.0"],
  ["the organisation stopped at the installed one", "1.2.0", "1.0.0"],
] as const) {
  test(`a downloaded version that ${what} isn't installed unasked`, async (t) => {
    for (const [platform, steps] of [
      ["linux", []],
      // Before the download, and to take it back from the system's install agent.
      ["darwin", ["clean", "clean"]],
      ["win32", ["pinned: false", "forget"]],
    ] as const) {
      const app = scene(t, { platform });
      app.client.offer = release("1.2.0");
      await app.download();
      app.client.offer = release(version);
      await app.check(undefined, target);
      app.installAtQuit(0);
      // On macOS this flag is what would let the client install at the quit. The steps below cover
      // the other two systems.
      assert.equal(app.client.autoInstallOnAppQuit, false);
      // From another window, which still offers it.
      has(await app.install(), { reason: "update-not-downloaded" });
      assert.deepEqual(
        app.steps.filter((step) => step !== "check"),
        steps,
      );
    }
  });
}

test("an AppImage installs only once, although two windows ask and the app then quits", async (t) => {
  const app = scene(t);
  await app.download();
  const answers = await Promise.all([app.install(), app.install()]);
  // Either window may win, so the answers are sorted. The winner empties the state before it
  // installs, and the other then sees that its download is no longer the current one.
  assert.deepEqual(answers.map(({ ok }) => ok).sort(), [false, true]);
  app.installAtQuit(0);
  assert.deepEqual(
    app.steps.filter((step) => step !== "check"),
    ["restart"],
  );
});

test("an update whose install the member refuses can be installed later", async (t) => {
  const answers = [false, true];
  const app = scene(t, { platform: "win32", mayQuit: async () => answers.shift()! });
  await app.download();
  // The refusal comes before the state is emptied and before the shutdown, so the second attempt
  // finds the same download.
  has(await app.install(), { ok: false });
  assert.ok(!app.steps.includes("shut down"));
  assert.deepEqual(await app.install(), { ok: true });
});

test("a feed that fails doesn't stop the install", async (t) => {
  const app = scene(t);
  await app.download();
  app.client.checkForUpdates = async () => {
    // The event clears the found update in the middle of the install, which goes on because it
    // took its own copy of the state at the start.
    app.client.emit("error", new Error("Offline"));
    throw new Error("Offline");
  };
  assert.deepEqual(await app.install(), { ok: true });
});

test("an AppImage stays when its download has been deleted meanwhile", async (t) => {
  const app = scene(t);
  await app.download();
  rmSync(app.downloaded);
  app.installAtQuit(0);
  assert.match(JSON.stringify(await app.install()), /The downloaded update is gone/);
  // A set, because the number of checks doesn't matter here, as long as no install or restart is
  // among the steps.
  assert.deepEqual(new Set(app.steps), new Set(["check"]));
});

test("an AppImage that was moved while it runs isn't updated, and the member learns why", async (t) => {
  const app = scene(t);
  await app.download();
  rmSync(app.appImage);
  const reason = /^The app's file was moved .*start it from its new place/;
  // The check returns at the blocker without clearing what was found, so the install gets past its
  // own first test and gives this reason too.
  for (const answer of [await app.check(), await app.download(), await app.install()]) {
    assert.match("reason" in answer ? answer.reason : "", reason);
  }
});

// The first reason comes from an app that isn't packaged and so loads no client. The others come
// from the Linux blocker, which is asked before the feed. The temporary folder serves as a package
// install because it exists.
for (const [reason, given] of [
  ["unavailable", { isPackaged: false }],
  ["package-managed", { env: {} }],
  ["appimage-not-writable", { env: { APPIMAGE: "/no/such/folder/app" } }],
  ["package-install-exists", { identity: { ...APP_IDENTITY, linuxPackageInstall: tmpdir() } }],
] as const) {
  test(`${reason}: the feed isn't asked`, async (t) => {
    const app = scene(t, given);
    has([await app.check(), await app.download()], [{ reason }, { reason }]);
    assert.deepEqual(app.steps, []);
  });
}

test("a feed that names a foreign file is refused", async (t) => {
  const app = scene(t);
  // In turn: another edition's longer prefix, a folder, two dots that the allowed characters alone
  // would let through, and an address without the prefix.
  for (const name of ["brivane-work-beta-1.exe", "brivane-work-a/b", "brivane-work-..", FEED]) {
    app.client.offer = release("1.1.0", name);
    const reason = `The update feed names a file that is not Brivane Plenvo's own: "${name}".`;
    has([await app.check(), await app.download()], [{ reason }, { reason }]);
  }
});

test("Windows shuts down before it installs a pinned version, and relaunches on failure", async (t) => {
  const app = scene(t, { platform: "win32" });
  // The first two targets fail before the feed is asked and the third after it, since the feed
  // offers 1.1.0. That gives one "check", and the good target below the second.
  for (const [target, reason] of [
    ["1.1", "Target update version must use the stable x.y.z format."],
    ["1.0.0", "Target update version must be newer than the installed version."],
    ["1.2.0", "Target update manifest did not resolve to v1.2.0."],
  ]) {
    has(await app.check("stable", target), { reason, feedUrl: FEED });
  }
  has(await app.check("stable", "v1.1.0"), { available: true, feedUrl: `${FEED}/v1.1.0` });
  await app.download();
  // Reports the failure as an event and returns normally, so the updater must listen during the
  // call to notice it. Number keeps the return type of the fake that it replaces.
  app.client.quitAndInstall = () => Number(app.client.emit("error", new Error("No installer.")));
  assert.deepEqual(await app.install(), { ok: false, reason: "No installer." });
  assert.deepEqual(app.steps, ["check", "check", "pinned: true", "shut down", "relaunch"]);
});

test("on macOS a member who leaves alpha is offered the lower stable version", async (t) => {
  const app = scene(t, { platform: "darwin", currentVersion: "2.0.0-alpha.1" });
  has(await app.check("alpha"), { available: false, feedUrl: `${FEED}/alpha` });
  // 1.1.0 is lower than 2.0.0-alpha.1, so on alpha it is no update. On stable it is offered all
  // the same, because it leads out of the prerelease.
  has(await app.check("stable"), { available: true });
  app.client.checkForUpdates = () => Promise.reject(new Error("On a Read-Only volume"));
  has(await app.check(), { reason: "not-in-applications" });
});
