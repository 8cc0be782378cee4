// The one owner of the sign-in file, and of the record that is in use.
import { access, rm } from "node:fs/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { readNamed, unlessMissing } from "@ombrelay/foundation/files/look-up";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import type { BrivaneAuthState } from "@ombrelay/types/desktop/sign-in";
import { shareResult } from "../share-result.ts";
import { openRecord, type SignInRecord, sealRecord } from "./sealed-record.ts";
import { staysUnreadable } from "./unreadable-file.ts";
import { type GetVaultKey, UnusableVaultKey } from "./vault-key.ts";

type Needs = {
  filePath: string;
  platform: NodeJS.Platform;
  getVaultKey: GetVaultKey;
  /** Called with the reason when a saved sign-in can't be used. */
  onUnusable(error: unknown): void;
  /** Called after every save and every change of the notice. */
  onChanged(): void;
};

export type RecordStore = ReturnType<typeof createRecordStore>;

export function createRecordStore(needs: Needs) {
  const { filePath, platform, getVaultKey, onUnusable, onChanged } = needs;
  const queue = createJobQueue();
  /** Undefined until loaded; null when signed out. */
  let record: SignInRecord | null | undefined;
  let notice: BrivaneAuthState["notice"];
  let generation = 0;
  let hasLoadFailed = false;

  /** Leaves the file to the next sign-in: it can be read again once it or its key was opened. */
  function goOnWithout(error: unknown) {
    onUnusable(error);
    record = null;
    notice = "saved-sign-in-unreadable";
    onChanged();
  }

  async function discard(error: unknown) {
    // A file that cannot be read may not let itself be deleted either.
    await rm(filePath, { force: true, recursive: true }).catch(() => {});
    goOnWithout(error);
  }

  async function readSaved() {
    let text: string;
    try {
      text = (await readNamed(filePath)).toString();
    } catch (error) {
      if (staysUnreadable(error, platform)) {
        return isRefusedAccess(error) ? goOnWithout(error) : await discard(error);
      }
      unlessMissing(error);
      record = null;
      return;
    }
    // Outside the try: secure storage that is only unavailable must not cost the saved sign-in.
    let key: Buffer;
    try {
      key = await getVaultKey("saved");
    } catch (error) {
      if (error instanceof UnusableVaultKey) return goOnWithout(error);
      throw error;
    }
    try {
      record = openRecord(text, key);
    } catch (error) {
      await discard(new Error(`${filePath} is damaged: ${messageOf(error)}`, { cause: error }));
    }
  }

  // In the queue, so that a slow read can never bring back what a later save replaced.
  const loading = shareResult(() =>
    queue.run(() => (record === undefined ? readSaved() : undefined)),
  );

  async function write(next: SignInRecord | null) {
    if (!next) return await removeRetrying(filePath);
    const sealed = sealRecord(next, await getVaultKey());
    await replaceFileWhole(filePath, sealed, { move: renameWithRetry });
  }

  return {
    isLoaded: () => record !== undefined,
    /** Whether there is a file, which the next `load` may still discard. */
    isSaved: () =>
      access(filePath).then(
        () => true,
        (error) => errorCodeOf(error) !== "ENOENT",
      ),
    held: () => record ?? null,
    notice: () => notice,

    /** Reads the file unless that is done. After a failure the next call tries again. */
    async load() {
      if (record !== undefined) return;
      try {
        await loading.get();
      } catch (error) {
        hasLoadFailed = true;
        throw error;
      }
      // The page may still show that failure, and a caller in the background got past it.
      if (hasLoadFailed && record) onChanged();
      hasLoadFailed = false;
    },

    /** Saves the record, or deletes the file for null. False when `unless` called it off. */
    persist: (
      next: SignInRecord | null,
      unless?: () => boolean,
      nextNotice?: BrivaneAuthState["notice"],
    ) =>
      queue.run(async () => {
        if (unless?.()) return false;
        const before = record;
        await write(next);
        // Saving the held record again must not undo a refresh that finished during the write.
        if (next !== before) record = next;
        notice = nextNotice;
        onChanged();
        return true;
      }),

    /** Puts refreshed tokens to use before they are saved: the former ones are spent. */
    hold(next: SignInRecord) {
      record = next;
    },

    clearNotice() {
      notice = undefined;
      onChanged();
    },

    /** From here on, no refresh or attempt that is already under way may save. */
    beginSignOut() {
      generation += 1;
    },

    /** Returns a function that tells whether a sign-out has begun since this call. */
    watchForSignOut() {
      const noted = generation;
      return () => generation !== noted;
    },
  };
}
