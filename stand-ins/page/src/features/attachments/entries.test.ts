/*
 * Runs one mixed list of inbox paths through the grouping and compares each entry's chat id and
 * paths, so the order of entries and of the files within them counts too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { entriesOf } from "./entries.ts";

test("an attachment is an entry, a chat's copies are one together, and the app's own files are none", () => {
  // Gives 64 hex digits, the one length that the folder pattern refuses as a chat's name, so both
  // the file and the folder named after it must be left out.
  const digest = "0a".repeat(32);
  const paths = [
    "1b2c/tea.txt",
    "chat-attachments/ses_1/tea.txt",
    `chat-attachments/${digest}.txt`,
    `chat-attachments/${digest}/sheet.csv`,
    "chat-attachments/index-0a0a.txt",
    "chat-attachments/ses_1/img_1.png",
    "3d4e/tea.txt",
  ];
  const items = paths.map((path) => ({ id: path, path, name: path, size: 1, updatedAt: 1 }));
  assert.deepEqual(
    entriesOf(items).map(({ chatId, items }) => [chatId, ...items.map(({ path }) => path)]),
    [
      [undefined, "1b2c/tea.txt"],
      ["ses_1", "chat-attachments/ses_1/tea.txt", "chat-attachments/ses_1/img_1.png"],
      [undefined, "3d4e/tea.txt"],
    ],
  );
});
