/*
 * Provokes real refusals from the file system and checks the sentence that `wrongKindMessage`
 * makes of each. The codes and paths thus come from the system itself, and the entries are still
 * on the disk when the message looks for the one to blame.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, rename, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { readNamed } from "./look-up.ts";
import { wrongKindMessage } from "./wrong-kind.ts";

test("a file in place of a folder is named, the reverse, and a link to nowhere", async (t) => {
  const root = await temporaryFolder(t, { file: "", "folder/a": "", other: "" });
  const [file, folder] = [join(root, "file"), join(root, "folder")];
  const link = join(root, "link");
  await symlink("/nowhere", link);
  // An empty `named` stands for a failure that must stay unexplained: a missing folder with no
  // link on the way, or a folder that exists already.
  for (const { work, named } of [
    { work: () => mkdir(link, { recursive: true }), named: `${link} is a link` },
    { work: () => mkdir(join(link, "a"), { recursive: true }), named: `${link} is a link` },
    { work: () => writeFile(join(link, "a"), ""), named: `${link} is a link` },
    { work: () => readdir(file), named: `${file} is a file` },
    { work: () => mkdir(join(file, "a", "b"), { recursive: true }), named: `${file} is a file` },
    { work: () => mkdir(file, { recursive: true }), named: `${file} is a file` },
    { work: () => writeFile(folder, ""), named: `${folder} is a folder` },
    { work: () => readNamed(folder), named: `${folder} is a folder` },
    { work: () => rename(join(root, "other"), folder), named: `${folder} is a folder` },
    { work: () => readdir(join(root, "none")), named: "" },
    { work: () => mkdir(folder), named: "" },
  ]) {
    const error = await work().catch((refusal: unknown) => refusal);
    // The refusal is wrapped as a cause, so the search has to go past the outer error, which has
    // no path.
    const message = wrongKindMessage(new Error("Not saved", { cause: error })) ?? "";
    assert.ok(named ? message.startsWith(named) : !message, `${error}: ${message}`);
  }
});
