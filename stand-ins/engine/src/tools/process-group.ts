/**
 * Starts a program as the leader of a process group, so that it can be killed with all its
 * descendants.
 */
import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import type { Socket } from "node:net";
import type { Readable, Writable } from "node:stream";

/** The groups that nobody has ended yet. */
const living = new Set<number>();

/** Both outputs are piped; the input only where it is asked for. */
export function startGroup<Input extends "ignore" | "pipe">(
  [program, ...args]: [string, ...string[]],
  { input, ...options }: SpawnOptions & { input: Input },
) {
  // Windows has no such groups; there the tree of a program is ended.
  const isHead = process.platform !== "win32";
  const streams: SpawnOptions = { stdio: [input, "pipe", "pipe"], windowsHide: true };
  // First, since the engine may be killed as soon as the program runs.
  if (isHead) keeper ??= startKeeper();
  const child = spawn(program, args, { ...options, ...streams, detached: isHead });
  const { pid } = child;
  if (pid !== undefined && isHead) {
    living.add(pid);
    tellKeeper();
    // The id of an empty group may be reused by another process.
    child.once("exit", () => signalGroup(pid, 0) || forget(pid));
  }
  return child as Group<Input extends "pipe" ? Writable : null>;
}

export type Group<Input = Writable> = ChildProcess & {
  stdin: Input;
  stdout: Readable;
  stderr: Readable;
};

/** Terminates a group, and kills it if its leader is still running after the grace period. */
export async function endGroup(child: ChildProcess, graceMs: number): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (process.platform === "win32") return endProcessTree(pid);
  signalGroup(pid, "SIGTERM");
  if (child.exitCode === null && child.signalCode === null) {
    await once(child, "exit", { signal: AbortSignal.timeout(graceMs) }).catch(() => {});
  }
  signalGroup(pid, "SIGKILL");
  forget(pid);
}

function forget(pid: number) {
  if (living.delete(pid)) tellKeeper();
}

/** Kills a process tree on Windows. */
export async function endProcessTree(pid: number): Promise<void> {
  await once(spawn("taskkill", ["/pid", `${pid}`, "/t", "/f"], { stdio: "ignore" }), "close");
}

/** Returns whether anybody of the group is left. */
export function signalGroup(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pid, signal);
  } catch {
    return false;
  }
}

const KEEP = `while read -r now; do living=$now; done
  for group in $living; do kill -KILL "-$group"; done`;

let keeper: Socket | undefined;

/**
 * Kills the groups when the engine exits, even if it is killed: a shell waits on a pipe that closes
 * then.
 */
function tellKeeper() {
  keeper?.write(`${[...living].join(" ")}\n`);
}

function startKeeper() {
  // In a group of its own, since the engine's may be ended as a whole.
  const options: SpawnOptions = { detached: true, env: {}, stdio: ["pipe", "ignore", "ignore"] };
  const shell = spawn("/bin/sh", ["-c", KEEP], options);
  shell.on("error", () => {}).unref();
  const pipe = shell.stdin as Socket;
  pipe.on("error", () => {}).unref();
  return pipe;
}
