/*
 * Times the shell's "chats" step of the move from an older installation against SQLite's own copy
 * of the same database, and keeps the longest standstill of the thread on the way. The source
 * database is filled once, in a throwaway home, and both sides then work from it in turn. Since
 * they repeat, each deletes its own targets before its clock starts.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MOVE_STEPS } from "../../apps/desktop/shell/move/step-lists.ts";
import {
  addChat,
  CHAT_TABLES,
  inDatabase,
  OWN_PROMPT,
  olderInstallation,
} from "../../apps/desktop/shell/move/testing/older-installation.ts";
import type { Line } from "./lines.ts";
import { compare, standstillDuring, timed } from "./measuring.ts";

export async function measureMove(): Promise<Line[]> {
  const home = await mkdtemp(join(tmpdir(), "bench-move-"));
  try {
    // The `await` matters: without it, `finally` would delete the home while the measurement still
    // runs in it.
    return await measureChatsStep(olderInstallation(home));
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}

async function measureChatsStep({ home, roots, start }: ReturnType<typeof olderInstallation>) {
  const source = join(roots.old.engine.data, "opencode.db");
  makeChats(source);
  // The largest value over all four runs of the move, the warm-up included, as `compare` passes on
  // times alone.
  let longestStandstillMs = 0;

  async function moveChats() {
    for (const file of [roots.engine.db, ...Object.values(roots.owner)])
      await rm(file, { force: true });
    const steps = MOVE_STEPS.filter(({ id }) => id === "chats");
    return timed(async () => {
      const standstillMs = await standstillDuring(() => start({ steps }));
      longestStandstillMs = Math.max(longestStandstillMs, standstillMs);
    });
  }

  async function vacuum() {
    const copy = join(home, "copy.db");
    // VACUUM INTO refuses a target that already has content.
    await rm(copy, { force: true });
    return timed(() =>
      inDatabase(source, (database) => database.prepare("VACUUM INTO ?").run(copy)),
    );
  }

  const { ratio, ours, theirs } = await compare(3, moveChats, vacuum);
  return [
    {
      what: "time to move the chats of a 100 MB database",
      against: "a plain VACUUM INTO of it",
      value: ratio,
      aim: { atMost: 6 },
      from: `${ours.toFixed(0)} / ${theirs.toFixed(0)} ms`,
    },
    {
      what: "longest standstill of the main thread meanwhile",
      against: "",
      value: longestStandstillMs,
      unit: "ms" as const,
      aim: { atMost: 100 },
    },
  ];
}

/** 1,000 chats of 50 messages, every fifth of them another program's. */
function makeChats(file: string) {
  inDatabase(file, (database) => {
    // One transaction around all inserts, as SQLite would otherwise commit tens of thousands of
    // times.
    database.exec(`${CHAT_TABLES} BEGIN`);
    const insert = database.prepare("INSERT INTO message VALUES (?, ?, ?, ?)");
    // About 1.9 KB an answer; 1,000 chats with 49 of them each come to roughly 95 MB.
    const answer = JSON.stringify({ role: "assistant", text: "word ".repeat(380) });
    for (let chat = 0; chat < 1000; chat++) {
      // Chats 0, 5, 10 and so on leave no remainder and get the other prompt, which makes 200 of
      // the 1,000.
      addChat(database, { id: `ses_${chat}`, prompt: chat % 5 ? OWN_PROMPT : { agent: "build" } });
      for (let at = 2; at <= 50; at++) insert.run(`msg_${chat}_${at}`, `ses_${chat}`, at, answer);
    }
    database.exec("COMMIT");
  });
}
