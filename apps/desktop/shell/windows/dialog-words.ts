// The words of the shell's own two dialogs. Only the page knows the app's language, and a dialog may
// be needed before any page has loaded, so the words are kept from one run to the next.

import { isDeepStrictEqual } from "node:util";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { DialogWords } from "@ombrelay/types/desktop/windows";
import { replaceFileNow } from "../runtime/replace-file-now.ts";

const ENGLISH_DIALOG_WORDS: DialogWords = {
  crashTitle: "{appName} stopped working",
  crashMessage:
    "The window closed unexpectedly several times in a row, so it is not opened again by itself. Restart {appName} to carry on.",
  crashRestart: "Restart",
  crashCopyDetails: "Copy details",
  crashClose: "Close",
  moveMessage: "Move {appName} to your Applications folder?",
  moveDetail:
    "{appName} is running from Downloads or from its disk image, where it cannot update itself. Moving it takes a moment, and {appName} opens again from Applications.",
  moveConfirm: "Move to Applications",
  moveNotNow: "Not Now",
};

export function createDialogWords({ file }: { file: string }) {
  // Without a readable file, English serves until the next page gives its words.
  let words = withWordsOf(ENGLISH_DIALOG_WORDS, readJsonObject(file));
  return {
    get: (appName: string) => mapWords(words, (word) => word.split("{appName}").join(appName)),
    set(given: unknown) {
      const next = withWordsOf(words, given);
      if (isDeepStrictEqual(next, words)) return;
      words = next;
      try {
        replaceFileNow(file, JSON.stringify(words));
      } catch (error) {
        console.warn(`[dialog-words] could not keep the dialogs' words: ${messageOf(error)}`);
      }
    },
  };
}

const withWordsOf = (base: DialogWords, given: unknown) =>
  mapWords(base, (word, key) => {
    const offered = fieldsOf(given)[key];
    return typeof offered === "string" && offered ? offered : word;
  });

const mapWords = (words: DialogWords, change: (word: string, key: string) => string) =>
  Object.fromEntries(
    Object.entries(words).map(([key, word]) => [key, change(word, key)]),
  ) as DialogWords;
