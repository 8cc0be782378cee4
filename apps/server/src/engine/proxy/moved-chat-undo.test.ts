/*
 * Runs `holdMovedChatUndo` against state files in a temporary folder, rewriting them between calls
 * to take one project's history from pending to done and then to failed.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { holdMovedChatUndo } from "./moved-chat-undo.ts";

test("an undo waits for its chat's history, and is refused when that doesn't come", async (t) => {
  const roots = serverRoots({ env: { OMBRELAY_MACHINE_ROOT: await temporaryFolder(t) } });
  const hold = (chat: string, waitMs?: number) =>
    holdMovedChatUndo(chat, { roots, waitMs, pauseMs: 1 });
  const setHistory = (garden: string) =>
    writeFileSync(
      roots.owner.chatsFile,
      JSON.stringify({ sessions: { old: "garden" }, snapshots: { garden } }),
    );
  // No state file exists yet, which counts as ready. The state is read before the deadline, so
  // even a wait of 0 succeeds.
  await hold("old", 0);

  setHistory("pending");
  await hold("new", 0);
  await assert.rejects(hold("old", 5), { status: 409, code: "moved_chat_undo_pending" });
  // The first check runs before the call returns and still sees "pending"; a later round finds
  // "done".
  const held = hold("old");
  setHistory("done");
  await held;

  setHistory("failed");
  await assert.rejects(hold("old"), { code: "moved_chat_undo_off", message: /Plenvo moved\.$/ });
  writeFileSync(roots.owner.markFile, JSON.stringify({ move: { copiedFrom: "normal" } }));
  await assert.rejects(hold("old"), { message: /Plenvo copied\.$/ });
});
