/*
 * Remembers an installer and asks for its start twice, as two launches would, with a real record
 * file and a feed answered from memory. Each row gives what differs from the usual values, and
 * starts is the expected result of the first launch.
 */
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { createNextLaunch, readFeedVersion } from "./next-launch.ts";

const usual = { running: "1.0.0", feed: "1.1.0", pinned: false, onDisk: "setup", starts: false };

for (const [what, change] of Object.entries({
  "a waiting installer starts once": { starts: true },
  "a pinned one starts although the feed is newer": { pinned: true, feed: "1.2.0", starts: true },
  "one that the feed has overtaken is dropped": { feed: "1.2.0" },
  "one that was withdrawn is dropped": { feed: "1.0.0" },
  "one that has been installed is dropped": { running: "1.1.0" },
  "one that was changed on disk is dropped": { onDisk: "other" },
})) {
  test(what, async (t) => {
    const { running, feed, pinned, onDisk, starts } = { ...usual, ...change };
    const folder = mkdtempSync(join(tmpdir(), "next-launch-"));
    t.after(() => rmSync(folder, { recursive: true }));
    const [recordFile, downloadedFile] = [join(folder, "record.json"), join(folder, "setup.exe")];
    writeFileSync(downloadedFile, onDisk);
    const started: unknown[] = [];
    const manifest = async () => new Response(`files: []\nversion: '${feed}'\n`);
    const nextLaunch = createNextLaunch({
      recordFile,
      currentVersion: running,
      start: async (...call) => void started.push(call),
      readLatestVersion: () => readFeedVersion(manifest, "https://feed.example"),
    });
    // The digest is that of the text "setup", so a row that writes "other" to the disk fails the
    // comparison.
    const files = [{ url: "setup.exe", sha512: hash("sha512", "setup", "base64") }];
    // The second round must give false even for a good installer: its record then says tried, so
    // remembering the same version leaves it alone and the start is refused.
    for (const expected of [starts, false]) {
      await nextLaunch.rememberUpdateForNextLaunch(
        { version: "1.1.0", files, downloadedFile },
        pinned,
      );
      assert.equal(await nextLaunch.startUpdateRememberedForLaunch(), expected);
    }
    assert.deepEqual(started, starts ? [[downloadedFile, ["--updated", "--force-run"]]] : []);
    // A started installer keeps its record as the mark of that try, while a dropped one loses it.
    assert.equal(existsSync(recordFile), starts);
  });
}
