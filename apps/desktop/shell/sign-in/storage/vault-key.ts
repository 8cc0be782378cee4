// The key that seals the saved sign-in. On disk it is sealed by the system's secure storage.
import { randomBytes } from "node:crypto";
import { readdir, rename } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { entryAt, readNamed } from "@ombrelay/foundation/files/look-up";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import type { SecureStorageFailureKind } from "@ombrelay/types/desktop/sign-in";
import type { SafeStorage } from "electron";
import { BrivaneSignInError, type Log } from "../errors.ts";
import { shareResult } from "../share-result.ts";
import { staysUnreadable } from "./unreadable-file.ts";

/**
 * AES-256 takes a key of exactly this length, so `openKey` checks an opened key against it too.
 */
const KEY_BYTES = 32;
/**
 * `setAside` both names new backups and finds old ones by this text. Backups made under another
 * infix would no longer be cleaned up.
 */
const BACKUP_INFIX = ".ombrelay-backup-";

export type SecureStorage = Pick<
  SafeStorage,
  | "isAsyncEncryptionAvailable"
  | "getSelectedStorageBackend"
  | "encryptStringAsync"
  | "decryptStringAsync"
>;

type Needs = {
  filePath: string;
  /** Called only when the key is first needed, since touching the keychain may show a dialog. */
  loadSafeStorage(): SecureStorage | undefined;
  platform?: NodeJS.Platform;
  /** Whether the command line has `--password-store`. */
  storeChosen?: boolean;
  log?: Log;
};

/** There is no key, or one that can't be used as it lies there. */
export class UnusableVaultKey extends Error {}

/**
 * Gives a fresh copy of the key. One that is missing or can't be used is made anew, unless `saved`
 * asks for the one that sealed what is on disk: that one may only be closed for now.
 */
export type GetVaultKey = (which?: "saved") => Promise<Buffer>;

export function createDesktopVaultKeyProvider(needs: Needs): GetVaultKey {
  const { filePath, platform = process.platform, storeChosen = false, log = console } = needs;
  const missingKind = missingStorageKind(platform);
  // The kind for a storage that is there but refuses to open or seal. macOS alone has a separate
  // one; elsewhere a refusal is reported like a storage that is absent.
  const refusedKind = platform === "darwin" ? "keychain-denied" : missingKind;
  let hasWarned = false;

  // Returns the error instead of throwing it, so that callers write `throw unavailable(…)` and the
  // compiler sees that the code ends there.
  function unavailable(kind: SecureStorageFailureKind, reason: string) {
    // Every read of the sign-in state asks for the key, so the reason is logged only once.
    if (!hasWarned) log.warn(`[brivane-auth] secure storage unavailable: ${reason}`);
    hasWarned = true;
    const message = "Operating-system secure storage is unavailable for Brivane sign-in.";
    return new BrivaneSignInError(kind, message);
  }

  // Runs anew for each attempt, so a keyring that is unlocked later is noticed. It throws a
  // `BrivaneSignInError`, not an `UnusableVaultKey`, which keeps storage trouble from ever leading
  // to a new key.
  async function workingStorage() {
    const storage = needs.loadSafeStorage();
    if (!storage || !(await storage.isAsyncEncryptionAvailable())) {
      const reason = `the runtime's secure storage reports no encryption available on ${platform}.`;
      throw unavailable(missingKind, reason);
    }
    // On Linux the storage can report encryption as available while its backend is basic_text. The
    // key would then lie on disk practically in the open, so this counts as having no storage.
    if (platform !== "linux" || storage.getSelectedStorageBackend() !== "basic_text")
      return storage;
    const plainText = "Linux selected the plain-text basic_text backend";
    throw storeChosen
      ? unavailable(
          missingKind,
          `${plainText} although a --password-store was chosen: no keyring answered.`,
        )
      : unavailable(
          "keyring-not-used",
          `${plainText}. Install a system keyring (e.g. GNOME Keyring) and unlock it, or launch the app with --password-store=gnome-libsecret.`,
        );
  }

  const write = (sealed: Buffer) => replaceFileWhole(filePath, sealed, { move: renameWithRetry });

  async function readSealed() {
    try {
      return await readNamed(filePath);
    } catch (error) {
      // A key that is absent or closed for good may be replaced. Another error, such as EIO or an
      // EACCES on Windows, passes through unchanged, so the key file stays where it is until a
      // later attempt.
      if (errorCodeOf(error) !== "ENOENT" && !staysUnreadable(error, platform)) throw error;
      throw new UnusableVaultKey(explainFailure(error));
    }
  }

  async function openKey(storage: SecureStorage, sealed: Buffer) {
    try {
      const { result, shouldReEncrypt } = await storage.decryptStringAsync(sealed);
      const key = Buffer.from(result, "base64");
      // Thrown inside the `try` on purpose: the `catch` below turns it into an `UnusableVaultKey`,
      // as it does for a key that can't be decrypted.
      if (key.length !== KEY_BYTES) throw new Error("The protected credential key is invalid.");
      return { key, shouldReEncrypt };
    } catch (error) {
      const message = messageOf(error);
      // The message is what tells a storage that refuses for the moment from a key sealed
      // elsewhere. The first must not end as an `UnusableVaultKey`, or `savedOrNew` would replace
      // a good key.
      if (/temporarily unavailable/i.test(message)) {
        const reason = `the key could not be opened (${message}) and secure storage is not available on ${platform}.`;
        throw unavailable(refusedKind, reason);
      }
      throw new UnusableVaultKey(`${filePath}: ${message}`);
    }
  }

  // The key is sealed and written before it is returned. If either step fails, no caller gets a
  // key that the next run couldn't find on disk.
  async function makeKey(storage: SecureStorage) {
    const key = randomBytes(KEY_BYTES);
    const sealed = await storage.encryptStringAsync(key.toString("base64")).catch((error) => {
      const reason = `a new key could not be sealed (${messageOf(error)}) on ${platform}.`;
      throw unavailable(refusedKind, reason);
    });
    await write(sealed);
    return key;
  }

  const saved = shareResult(async () => {
    const storage = await workingStorage();
    // The storage has been checked before the file is read, so with no storage the caller hears of
    // that, even if the file is absent as well.
    const { key, shouldReEncrypt } = await openKey(storage, await readSealed());
    // The same key bytes are sealed again under the storage's current secret, so a sign-in that
    // was sealed with the key still opens.
    if (shouldReEncrypt) await write(await storage.encryptStringAsync(key.toString("base64")));
    return key;
  });
  const savedOrNew = shareResult(async () => {
    try {
      return await saved.get();
    } catch (error) {
      // The gate to a new key: storage trouble and passing file errors leave here, and only a key
      // that is absent or unusable goes on.
      if (!(error instanceof UnusableVaultKey)) throw error;
      // There is nothing to set aside on a first run. If the rename fails, its error ends the
      // attempt before a new key is written over the old one.
      if (await entryAt(filePath)) await setAside(filePath, error.message, log);
      return await makeKey(await workingStorage());
    }
  });

  // Both paths hand out a shared buffer, so each caller gets a copy that it may wipe without
  // spoiling the key for the others.
  return async (which) => Buffer.from(await (which === "saved" ? saved : savedOrNew).get());
}

function missingStorageKind(platform: NodeJS.Platform): SecureStorageFailureKind {
  if (platform === "linux") return "no-keyring";
  return platform === "darwin" ? "no-keychain" : "no-secure-storage";
}

/** Renames the key file to a backup, and removes older backups. */
async function setAside(filePath: string, why: string, log: Log) {
  const folder = dirname(filePath);
  const prefix = basename(filePath) + BACKUP_INFIX;
  // The ISO time has 17 digits, down to the milliseconds. The first 14 end at the seconds and
  // leave a name without colons, which Windows doesn't allow.
  const backup = prefix + new Date().toISOString().replace(/\D/g, "").slice(0, 14);
  await rename(filePath, join(folder, backup));
  log.warn(
    `[brivane-auth] the key that protects the saved sign-in could not be opened (${why}). ` +
      `It was kept as ${backup} and a new key was made. Likely causes: a profile copied or roamed ` +
      "from another computer or user account, or a change of the app's name.",
  );
  // From here on it is only tidying: a folder that can't be listed or a backup that can't be
  // removed doesn't stop the new key.
  const names = await readdir(folder).catch(() => []);
  // The backup just made has the same prefix, so it must be left out by name.
  const older = names.filter((name) => name.startsWith(prefix) && name !== backup);
  await Promise.allSettled(older.map((name) => removeRetrying(join(folder, name))));
}
