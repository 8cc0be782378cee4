/*
 * Runs calls through the guards of `createGuards` on a temporary disk and checks that they are
 * refused once a folder of the chat is gone. The project `a` has `b` as a further folder, and `b`
 * is also added to the chat `one`. The steps build on each other: `a` is renamed away and put
 * back, then `b` and `chat` are removed.
 */
import assert from "node:assert/strict";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { createMemberDisk } from "../testing/member-disk.ts";
import { createGuards } from "./guards.ts";
import { missingFolderRefusal } from "./refusals.ts";

test("no call makes a folder of the chat anew that was unplugged", async (t) => {
  const disk = await createMemberDisk();
  t.after(disk.remove);
  const { a, b, chat, env } = disk;
  await disk.setProjects({ [a]: [b], [chat]: [] });
  await disk.setChats({ one: { folders: [b] } });
  const refusal = (directory: string, tool: string, args: object) =>
    createGuards({ directory, worktree: "/", env })({ tool, sessionID: "one" }, { args }).then(
      () => undefined,
      ({ message }: Error) => message,
    );

  // The subfolder `new` doesn't exist, yet the first write passes: only the chat's folder itself
  // has to be there.
  const write = (folder: string) => ({ filePath: join(folder, "new", "b.txt") });
  assert.equal(await refusal(a, "write", write(a)), undefined);
  await rename(a, `${a} unplugged`);
  const patchText = "*** Begin Patch\n*** Add File: new/b.txt\n+b\n*** End Patch";
  for (const [tool, args] of [
    ["write", write(a)],
    ["write", { filePath: "b.txt" }],
    ["read", { filePath: "notes.md" }],
    ["apply_patch", { patchText }],
    ["bash", { command: "echo b > b.txt" }],
    ["glob", { pattern: "*.txt" }],
    ["grep", { pattern: "b" }],
    ["bash", { command: `mkdir -p ${a}`, workdir: b }],
  ] as const) {
    assert.equal(await refusal(a, tool, args), missingFolderRefusal(a), JSON.stringify(args));
  }
  // `a` is still gone, but this call names only a path in `b`, which is there.
  assert.equal(await refusal(a, "write", write(b)), undefined);

  // A folder that the member added to a project or to a chat. The chat's own may be made anew.
  await rename(`${a} unplugged`, a);
  await rm(b, { recursive: true });
  await rm(chat, { recursive: true });
  for (const directory of [a, chat]) {
    assert.equal(await refusal(directory, "write", write(b)), missingFolderRefusal(b));
    assert.equal(await refusal(directory, "write", { filePath: "b.txt" }), undefined);
  }
});
