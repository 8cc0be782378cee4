// Kills a process with all its descendants. An engine may be a script that starts the real one, and
// it starts MCP servers of its own.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import type { Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { ENGINE_WATCHDOG } from "@ombrelay/foundation/process/engine-watchdog";
import { killTree } from "@ombrelay/foundation/process/kill-tree";

const GRACE_MS = 1000;
const KILL_WAIT_MS = 500;
const LOOK_EVERY_MS = 20;

/**
 * Windows finds a process tree from its root. Elsewhere the root must lead its own process group.
 */
export const LEADS_A_GROUP = process.platform !== "win32";

/**
 * Terminates, waits, then kills; never throws. Called again after the root's exit, it kills what is
 * left.
 */
export async function endTree(head: ChildProcess): Promise<void> {
  const { pid } = head;
  if (pid === undefined) return;
  if (LEADS_A_GROUP) return endGroup(pid);
  // Its process id may belong to another program by now.
  if (head.exitCode !== null || head.signalCode !== null) return;
  const exited = once(head, "exit", { signal: AbortSignal.timeout(GRACE_MS + KILL_WAIT_MS) });
  killTree(head);
  await exited.catch(() => head.kill());
}

async function endGroup(group: number): Promise<void> {
  signalGroup(group, "SIGTERM");
  if (await isGoneWithin(group, GRACE_MS)) return;
  signalGroup(group, "SIGKILL");
  await isGoneWithin(group, KILL_WAIT_MS);
}

/** Returns whether any process in the group received the signal. */
function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}

async function isGoneWithin(group: number, ms: number): Promise<boolean> {
  for (const end = performance.now() + ms; signalGroup(group, 0); await wait(LOOK_EVERY_MS)) {
    if (performance.now() >= end) return false;
  }
  return true;
}

/**
 * Kills the tree when this process ends, even if it is killed: a watchdog shell waits on a pipe
 * that closes then. Windows does this by itself. Returns a function that cancels the watchdog.
 */
export function endWithThisProcess({ pid }: ChildProcess): () => void {
  if (pid === undefined || !LEADS_A_GROUP) return () => {};
  const watch = spawn("/bin/sh", ["-c", ENGINE_WATCHDOG, `${pid}`], {
    // Outside this process's group, which may be killed as a whole.
    detached: true,
    env: { PATH: "/usr/bin:/bin" },
    stdio: ["pipe", "ignore", "ignore"],
  });
  watch.on("error", (error) => console.warn("[agent-engine] nobody watches the engine", error));
  watch.unref();
  const pipe = watch.stdin as Socket | null;
  pipe?.on("error", () => {}).unref();
  return () => watch.kill("SIGKILL");
}
