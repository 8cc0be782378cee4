/*
 * Drives the picker commands with fake dialogs, while the files to attach are real ones in a
 * temporary folder. What a test passes as the event comes back as the dialog's choice, so no
 * window is needed. The probes are the real ones, shared between the pickers and the probe
 * commands, so an answer queued through one is taken by the other. The list in shown tells whether
 * a dialog was opened and with which properties.
 */
import assert from "node:assert/strict";
import { chmod } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createPickerCommands } from "./pickers.ts";
import { createSurfaceProbes } from "./surface-probes.ts";

/** The "event" of these tests is what the member chooses in the dialog; null cancels it. */
function setUp() {
  const shown: (string | undefined)[] = [];
  const probes = createSurfaceProbes();
  const pickers = createPickerCommands<string[] | null>({
    async showOpenDialog(chosen, { properties }) {
      shown.push(properties?.join(" "));
      return { canceled: !chosen, filePaths: chosen ?? [] };
    },
    showSaveDialog: async (chosen) => ({ canceled: !chosen, filePath: chosen?.[0] ?? "" }),
    probes,
  });
  return { ...pickers, probe: probes.commands, shown };
}

test("a picker returns one path, a list when asked for several, and null when cancelled", async () => {
  const { pickDirectory, pickFile, saveFile, shown } = setUp();
  assert.equal(await pickDirectory(["/a", "/b"]), "/a");
  assert.equal(await pickDirectory(null, { multiple: true }), null);
  assert.deepEqual(await pickFile(["/a"], { multiple: true }), ["/a"]);
  // Only true asks for several, so "yes" is treated as a single pick, and an empty choice then
  // gives null.
  assert.equal(await pickFile([], { multiple: "yes" }), null);
  assert.deepEqual(shown, [
    "openDirectory createDirectory",
    "openDirectory createDirectory multiSelections",
    "openFile multiSelections",
    "openFile",
  ]);
  // The middle case is not cancelled but has an empty path, which also counts as no choice.
  const saved = await Promise.all([["/a"], [], null].map((chosen) => saveFile(chosen)));
  assert.deepEqual(saved, ["/a", null, null]);
});

test("attachments come with their bytes up to the limit, and folders are left out", async (t) => {
  const folder = await temporaryFolder(t, { large: "abcd", small: "abc", "folder/x": "" });
  const chosen = ["large", "folder", "small"].map((name) => join(folder, name));
  const { pickFilesToAttach } = setUp();
  // With a limit of 3, the file of 4 bytes comes with its size alone, while the one of exactly 3
  // still has its data. The order of the choice is kept.
  assert.deepEqual(await pickFilesToAttach(chosen, { maxBytes: 3 }), [
    { name: "large", size: 4 },
    { name: "small", size: 3, data: Buffer.from("abc") },
  ]);
  assert.equal(await pickFilesToAttach(null, { maxBytes: 3 }), null);
  await assert.rejects(async () => pickFilesToAttach(chosen), /TypeError: maxBytes must be/);
});

test("a picked file that can't be read is named, not left out unseen", async (t) => {
  const folder = await temporaryFolder(t, { "contract.pdf": "a", "plan.pdf": "b" });
  const attach = async (...names: string[]) => {
    const chosen = names.map((name) => join(folder, name));
    return setUp().pickFilesToAttach(chosen, { maxBytes: 3 });
  };
  // The first file is readable, yet the missing second one fails the whole call.
  await assert.rejects(attach("plan.pdf", "gone.pdf"), /gone/);
  // Without permissions the file can still be found, so the failure comes from reading it. Root
  // may read it anyway, hence the condition below.
  await chmod(join(folder, "contract.pdf"), 0);
  if (process.getuid?.() !== 0) {
    await assert.rejects(attach("plan.pdf", "contract.pdf"), /contract/);
  }
});

test("a probe's answer replaces one dialog, and the next one is shown again", async () => {
  const { pickDirectory, pickFile, pickFilesToAttach, probe, shown } = setUp();
  probe.__evalPickDirectory(null, { cancelled: true });
  assert.equal(await pickDirectory(["/member"]), null);
  // The probe trims the paths and drops what is blank or no text, then returns what it queued.
  assert.deepEqual(probe.__evalPickDirectory(null, [" /a ", "", 7, "/b"]), ["/a", "/b"]);
  assert.deepEqual(await pickDirectory(["/member"], { multiple: true }), ["/a", "/b"]);
  // The root is a folder and is left out, which gives an empty list. Had the dialog been asked,
  // its null would have come back.
  probe.__evalPickFile(null, "/");
  assert.deepEqual(await pickFilesToAttach(null, { defaultPath: "/docs", maxBytes: 1 }), []);
  assert.deepEqual(shown, []);

  assert.equal(await pickDirectory(["/member"]), "/member");
  assert.equal(await pickFile(["/member"]), "/member");
  // Counts the two answered calls and the one that showed a dialog; the file pickers are not
  // included.
  assert.equal(probe.__evalPickDirectoryCalls(null), 3);
  assert.deepEqual(probe.__evalAttachPickerFolders(null), ["/docs"]);
});
