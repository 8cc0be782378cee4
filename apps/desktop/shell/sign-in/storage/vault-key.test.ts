/*
 * Runs the key provider against a real temporary folder and a small imitation of the system's
 * secure storage. Each test gets its own folder from `vault`, and each `launch` there builds a new
 * provider on the same file, as a restart of the app would. What one launch leaves on disk is thus
 * what the next one has to cope with. The tests look at the returned key, the names left in the
 * folder and the log lines, because losing a key that could still be opened would cost the saved
 * sign-in.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { recordingLog, temporaryFolder } from "../testing/fixtures.ts";
import { passwordStoreToChoose } from "./password-store.ts";
import {
  createDesktopVaultKeyProvider,
  type SecureStorage,
  UnusableVaultKey,
} from "./vault-key.ts";

/**
 * Sealing just puts the secret in front of the text, so tests can write sealed files by hand. A
 * storage opens what was sealed with a prefix of its own secret: "one-rotated" opens "one:…" and
 * asks for it to be sealed again, while "one" can't open "one-rotated:…".
 */
const storageWith = (secret: string): SecureStorage => ({
  isAsyncEncryptionAvailable: async () => true,
  getSelectedStorageBackend: () => "gnome_libsecret",
  encryptStringAsync: async (text) => Buffer.from(`${secret}:${text}`),
  async decryptStringAsync(sealed) {
    const [sealedWith = "", result = ""] = sealed.toString().split(":");
    if (!secret.startsWith(sealedWith)) throw new Error("Error while decrypting");
    return { result, shouldReEncrypt: sealedWith !== secret };
  },
});

async function vault(t: TestContext) {
  const folder = await temporaryFolder(t);
  const [filePath, log] = [join(folder, "key.bin"), recordingLog()];
  const launch = (storage: SecureStorage | undefined, more = {}) =>
    createDesktopVaultKeyProvider({ filePath, log, loadSafeStorage: () => storage, ...more });
  return { folder, filePath, log, launch };
}

test("one key is made, kept across runs and sealed again when the storage asks for it", async (t) => {
  const { launch, filePath } = await vault(t);
  const getKey = launch(storageWith("one"));
  const [first, second] = await Promise.all([getKey(), getKey()]);
  assert.deepEqual([first.length, first], [32, second]);
  // Wiping one caller's buffer must not reach the other's, although both calls shared one run.
  first.fill(0);
  assert.deepEqual(await launch(storageWith("one-rotated"))(), second);
  assert.match(await readFile(filePath, "utf8"), /^one-rotated:/);
  // With the file gone, the first provider can answer only from memory, and its key must still be
  // the one that the later launch read.
  await rm(filePath);
  assert.deepEqual(await getKey(), second);
});

// The first content fails to decrypt, as "one" doesn't start with "other-computer". The second
// decrypts, but its 12 base64 characters give 9 bytes instead of 32.
for (const content of ["other-computer:AAAA", "one:dG9vIHNob3J0"]) {
  test(`the unusable key "${content}" becomes the only backup, and a new key is made`, async (t) => {
    const { launch, filePath, folder, log } = await vault(t);
    await writeFile(filePath, content);
    await writeFile(`${filePath}.ombrelay-backup-20200101000000`, "older");
    assert.equal((await launch(storageWith("one"))()).length, 32);
    // Sorting puts "key.bin" before the longer backup name. An empty `others` shows that the older
    // backup was removed.
    const [key, backup, ...others] = (await readdir(folder)).sort();
    assert.deepEqual([key, others], ["key.bin", []]);
    assert.match(backup!, /^key\.bin\.ombrelay-backup-\d{14}$/);
    assert.equal(await readFile(join(folder, backup!), "utf8"), content);
    assert.ok(log.lines[0]?.includes(backup!));
  });
}

const plainText = { getSelectedStorageBackend: () => "basic_text" as const };
const unavailable = { isAsyncEncryptionAvailable: async () => false };
const denied = { decryptStringAsync: () => Promise.reject(new Error("Temporarily unavailable")) };

// The last two rows have the same trouble and differ in `storeChosen` alone: whoever already chose
// a store isn't told to choose one.
for (const [platform, trouble, kind, storeChosen = false] of [
  ["linux", unavailable, "no-keyring"],
  ["darwin", unavailable, "no-keychain"],
  ["win32", denied, "no-secure-storage"],
  ["darwin", denied, "keychain-denied"],
  ["linux", plainText, "keyring-not-used"],
  ["linux", plainText, "no-keyring", true],
] as const) {
  test(`on ${platform} trouble with ${Object.keys(trouble)} is "${kind}" and costs no key`, async (t) => {
    const { launch, log } = await vault(t);
    const key = await launch(storageWith("one"))();
    const storage = { ...storageWith("one"), ...trouble };
    const getKey = launch(storage, { platform, storeChosen });
    await assert.rejects(getKey(), { kind });
    // The second failure has to be reported to the caller again, but must not add a second log
    // line.
    await assert.rejects(getKey(), { kind });
    assert.equal(log.lines.length, 1);
    // Changes the very object that the provider was given, so the same provider recovers without a
    // new launch. Getting the old key back shows that the failures were not remembered and that
    // the file was left alone.
    Object.assign(storage, storageWith("one"));
    assert.deepEqual(await getKey(), key);
  });
}

for (const { what, put, skip } of [
  { what: "a folder", put: (path: string) => mkdir(path) },
  { what: "a link to nowhere", put: (path: string) => symlink("/no/such/place", path) },
  {
    what: "closed to this user",
    put: (path: string) => writeFile(path, "one:key", { mode: 0 }),
    skip: process.getuid?.() === 0 && "to root no file is closed",
  },
]) {
  test(`a key file that is ${what} is set aside once a new key is needed`, { skip }, async (t) => {
    const { launch, folder, filePath } = await vault(t);
    await put(filePath);
    const getKey = launch(storageWith("one"));
    // Asking for the saved key reports the trouble and moves nothing. The plain call after it is
    // what sets the entry aside.
    await assert.rejects(getKey("saved"), UnusableVaultKey);
    assert.deepEqual(await readdir(folder), ["key.bin"]);
    assert.equal((await getKey()).length, 32);
    assert.match((await readdir(folder)).join(), /^key\.bin,key\.bin\.ombrelay-backup-\d{14}$/);
  });
}

test("a key that cannot be sealed leaves the folder as it is", async (t) => {
  const { launch, folder } = await vault(t);
  const refusing = { ...storageWith("one"), encryptStringAsync: () => Promise.reject(new Error()) };
  await assert.rejects(launch(refusing, { platform: "darwin" })(), { kind: "keychain-denied" });
  // An empty folder also rules out a half-written or temporary file.
  assert.deepEqual(await readdir(folder), []);
});

test("libsecret is named on Linux, except on KDE and when the member chose a store", () => {
  for (const [platform, env, chosen, store] of [
    ["linux", { XDG_CURRENT_DESKTOP: "sway" }, false, "gnome-libsecret"],
    ["linux", { XDG_CURRENT_DESKTOP: "KDE" }, false, undefined],
    ["linux", { DESKTOP_SESSION: "plasma" }, false, undefined],
    ["linux", {}, true, undefined],
    ["darwin", {}, false, undefined],
  ] as const) {
    assert.equal(passwordStoreToChoose({ platform, env, chosen }), store);
  }
});
