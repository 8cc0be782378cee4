// A disk that is full for the server alone: a small one in memory where this user may mount it, else a
// limit on what the server's processes may write.
import { execFile, spawnSync } from "node:child_process";
import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";

const run = promisify(execFile);

const MEGABYTES = 256;
const TAKE_EVERY_MS = 5;
const HAS_OWN_MOUNTS = "DRILL_HAS_OWN_MOUNTS";

export type Disk = { kind: string; fill(): Promise<void>; free(): Promise<void> };

/**
 * Starts this program anew where nobody else sees its mounts, and where they go with its last process,
 * however that ends. Comes back when it is there, or when the system won't have it.
 */
export function moveToOwnMounts(): void {
  if (process.platform !== "linux" || process.env[HAS_OWN_MOUNTS]) return;
  const asRoot = process.getuid?.() === 0 ? [] : ["--user", "--map-root-user"];
  const unshare = ["unshare", ...asRoot, "--mount"];
  const attempt = [...unshare.slice(1), "mount", "-t", "tmpfs", "drill", "/mnt"];
  if (spawnSync("unshare", attempt).status !== 0) return;
  const program = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const environment = { ...process.env, [HAS_OWN_MOUNTS]: "1" };
  process.execve?.("/usr/bin/env", ["env", ...unshare, ...program], environment);
}

/** The disk under the folder; none where the system has neither way. */
export async function openDisk(
  folder: string,
  serverProcesses: () => Promise<number[]>,
): Promise<Disk | undefined> {
  if (process.env[HAS_OWN_MOUNTS]) {
    await run("mount", ["-t", "tmpfs", "-o", `size=${MEGABYTES}m`, "drill", folder]);
    return createSmallDisk(folder);
  }
  return spawnSync("prlimit", ["--version"]).status === 0
    ? createQuota(serverProcesses)
    : undefined;
}

function createSmallDisk(folder: string): Disk {
  const ballast = join(folder, "ballast");
  let isFull = false;
  let filling = Promise.resolve();

  /** Takes all there is, in ever smaller pieces. */
  async function takeRest(file: FileHandle): Promise<void> {
    for (let piece = Buffer.alloc(2 ** 20); piece.length > 0; ) {
      await file.write(piece).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== "ENOSPC") throw error;
        piece = piece.subarray(0, Math.floor(piece.length / 16));
      });
    }
  }
  return {
    kind: `a disk of ${MEGABYTES} MB`,
    async fill() {
      isFull = true;
      const file = await open(ballast, "w");
      await takeRest(file);
      const keepFull = async () => {
        // The server's own tidying makes room again and again.
        for (; isFull; await pause(TAKE_EVERY_MS)) await takeRest(file);
      };
      filling = keepFull().finally(() => file.close());
    },
    async free() {
      isFull = false;
      await filling;
      await rm(ballast, { force: true });
    },
  };
}

function createQuota(serverProcesses: () => Promise<number[]>): Disk {
  const limit = async (bytes: string) => {
    for (const pid of await serverProcesses()) {
      // One that has ended meanwhile needs no limit.
      await run("prlimit", ["--pid", `${pid}`, `--fsize=${bytes}:`]).catch(() => {});
    }
  };
  return {
    kind: "a limit on what the server's processes write",
    fill: () => limit("0"),
    free: () => limit("unlimited"),
  };
}
