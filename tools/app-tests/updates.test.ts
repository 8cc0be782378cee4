// An AppImage updates itself: the packaged app, the real update client and the cloud's feed.
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, describe, test } from "node:test";
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import { waitFor } from "desktop-stand-in";
import { updaterManifestName } from "../../apps/desktop/shell/updater/release-files.ts";
import { createSigner } from "../../apps/desktop/shell/updater/testing/signing.ts";
import { startApp } from "./start-app.ts";

/** The client also runs the file once as it installs it, which is no start of the app. */
const NOTE_START = '[ -n "$APPIMAGE_EXIT_AFTER_INSTALL" ] || touch "$0.started"';

// The tests share one app, one feed and one folder and run in order, each starting from what the
// last one left. The app is given the maker's public key and fingerprint, so a file signed by the
// stranger must fail its check.
describe("an AppImage", { skip: process.platform !== "linux" }, async () => {
  const [maker, stranger] = [await createSigner(), await createSigner()];
  const folder = await mkdtemp(join(tmpdir(), "appimage-"));
  const appImage = join(folder, "app.AppImage");
  // The content is a marker: as long as the file reads "old", no update has replaced it.
  await writeFile(appImage, "old");
  const app = await startApp({
    packaged: true,
    signedIn: false,
    env: {
      APPIMAGE: appImage,
      DESKTOP_LINUX_RELEASE_KEY: maker.publicKey,
      DESKTOP_LINUX_RELEASE_KEY_FINGERPRINT: maker.fingerprint,
    },
  });
  after(() => rm(folder, { recursive: true }));
  // A refusal comes back as a value with a reason, not as a rejected call, so the tests can read
  // it directly.
  const updater = (member: string) => app.callBridge<{ reason?: string }>(`updater.${member}`);

  const feed = join(app.home, "../updates");

  // Publishes one version: the file, its detached signature, then the manifest at a fixed path,
  // which replaces the previous offer. The hash is taken from the same bytes whoever signs, so a
  // stranger's release differs from a good one in its signature alone.
  async function release(version: string, signer = maker) {
    const name = `brivane-work-linux-${version}.AppImage`;
    // The file is a real shell script, so it can be started after the install, and its second line
    // carries the version that a later read looks for.
    const bytes = Buffer.from(`#!/bin/sh\n# ${version}\n${NOTE_START}\n`);
    const files = [{ url: name, sha512: hash("sha512", bytes, "base64") }];
    await mkdir(feed, { recursive: true });
    await writeFile(join(feed, name), bytes);
    await writeFile(join(feed, `${name}.asc`), await signer.sign(bytes));
    const manifest = join(feed, updaterManifestName("linux", process.arch));
    await writeFile(manifest, JSON.stringify({ version, files }));
  }

  test("refuses a release that another key signed, whatever the channel file holds", async () => {
    await writeFile(join(app.userData, "updater-channel.json"), "no JSON");
    await release("9.0.0", stranger);
    // The check still offers the release, on the stable channel despite the unreadable file; the
    // signature is judged at the download.
    assert.partialDeepStrictEqual(await updater("check"), { available: true, channel: "stable" });
    assert.match((await updater("download")).reason ?? "", /signature did not check out/);
    assert.equal((await updater("installAndRestart")).reason, "update-not-downloaded");
  });

  test("takes a release that came out meanwhile, and installs it at the quit, also without a network", async () => {
    await release("9.0.1");
    await updater("check");
    // The void keeps the subscription's return value from being sent back to the test.
    await app.page.evaluate(
      `void ${BRIDGE_GLOBAL}.updater.onDownloadProgress(({ percent }) => (window.percent = percent))`,
    );
    assert.deepEqual(await updater("download"), { ok: true });
    await waitFor("the progress", () => app.page.evaluate("window.percent === 100"));
    // 9.0.1 is already downloaded here, so the install stops with a reason and a second download
    // has to fetch 9.0.2.
    await release("9.0.2");
    assert.equal((await updater("installAndRestart")).reason, "newer-update");
    assert.deepEqual(await updater("download"), { ok: true });
    // Downloading leaves the running file alone; it changes at the quit.
    assert.equal(await readFile(appImage, "utf8"), "old");
    // Without a feed the check finds nothing, yet the downloaded 9.0.2 must survive that and be
    // installed.
    await rm(feed, { recursive: true });
    assert.partialDeepStrictEqual(await updater("check"), { available: false });
    assert.equal(await app.quit(), 0);
    assert.match(await readFile(appImage, "utf8"), /# 9\.0\.2/);
  });

  test("a relaunch starts the installed file, under its new name", async () => {
    const versioned = join(folder, "brivane-work-linux-1.0.0.AppImage");
    await writeFile(versioned, "old");
    // The previous test quit the app. This start runs from a file with a version in its name,
    // which the install replaces by the release's own name.
    await app.restart({ env: { APPIMAGE: versioned, APPDIR: dirname(process.execPath) } });
    await release("9.0.3");
    assert.deepEqual(await updater("download"), { ok: true });
    // The page may be gone before the call returns.
    await app.callBridge("shell.relaunch").catch(() => {});
    // The script touches "$0.started", so the marker's name shows which path was really run.
    const started = join(folder, "brivane-work-linux-9.0.3.AppImage.started");
    await waitFor("the new file's start", () => existsSync(started));
  });
});
