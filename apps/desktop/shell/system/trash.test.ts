/*
 * Tries the trashing on real temporary files and links, with a recorder in place of the system's
 * trash. A refusal has to leave the record empty, and a link has to arrive there under its own
 * path.
 */
import assert from "node:assert/strict";
import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { silenceDrive } from "@ombrelay/foundation/testing/silent-drive";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { trashFolderFile } from "./trash.ts";

test("only a file inside one of the member's folders is trashed, a link as the link", async (t) => {
  // The names are close calls: "..draft" only looks like a step upwards, "Plan " differs from
  // "Plan" by its last space, and "project-old" begins like "project" without lying in it.
  const root = await temporaryFolder(t, {
    "project/sub/a.md": "",
    "project/..draft": "",
    "project/Plan": "",
    "project/Plan ": "",
    "project-old/b.md": "",
  });
  await symlink(join(root, "project-old"), join(root, "project/out"));
  await symlink(join(root, "project"), join(root, "alias"));
  const trashed: string[] = [];
  // The default folder is itself a link to "project", so a file is found inside only if the listed
  // folder is resolved too.
  const trash = (path: string, folder = "alias", platform: NodeJS.Platform = "linux") =>
    trashFolderFile(path, {
      platform,
      listFolders: () => [join(root, folder)],
      trash: async (place) => void trashed.push(place.slice(root.length + 1)),
    });

  const outside = "is not in one of your folders.";
  assert.equal(await trash(" a.md"), `"a.md" ${outside}`);
  // The folder itself is refused because its parent lies outside, and "project/out/b.md" because
  // its parent resolves to "project-old".
  for (const [name, refusal] of [
    ["project", outside],
    ["project-old/b.md", outside],
    ["project/out/b.md", outside],
    ["project/gone/c.md", "is not there."],
    ["project/sub", "is not a file."],
  ] as const) {
    assert.equal(await trash(join(root, name)), `"${join(root, name)}" ${refusal}`);
  }
  assert.deepEqual(trashed, []);

  for (const name of ["project/out", "project/..draft", "project/Plan "]) {
    assert.equal(await trash(join(root, name)), undefined);
  }
  // Case is ignored on macOS, so "PROJECT" matches, while the trash still gets the path in its
  // real spelling.
  await trash(join(root, "project/sub/a.md"), "PROJECT", "darwin");
  assert.deepEqual(trashed, [
    "project/out",
    "project/..draft",
    "project/Plan ",
    "project/sub/a.md",
  ]);
});

test("the system's refusal is returned as a message", async (t) => {
  const folder = await temporaryFolder(t, { "a.md": "" });
  const message = await trashFolderFile(join(folder, "a.md"), {
    platform: "linux",
    listFolders: () => [folder],
    trash: () => Promise.reject(new Error("This disk has no trash.")),
  });
  assert.equal(message, "This disk has no trash.");
});

test("a link to a drive that doesn't answer can be trashed", async (t) => {
  const root = await temporaryFolder(t, { "project/a.md": "", "nas/b.md": "" });
  const link = join(root, "project/link");
  await symlink(join(root, "nas/b.md"), link);
  // Only the target's folder is silent. The check asks about the folder that holds the link, so
  // the target is never waited for.
  using _drive = silenceDrive(join(root, "nas"));
  const trashed: string[] = [];
  const message = await trashFolderFile(link, {
    platform: "linux",
    listFolders: () => [join(root, "project")],
    trash: async (place) => void trashed.push(place),
  });
  assert.deepEqual([message, trashed], [undefined, [link]]);
});
