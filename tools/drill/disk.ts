// A disk that is full for the server alone: a small one in memory where this user may mount it, else a
// limit on what the server's processes may write.
import { execFile } from "node:child_process";
import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { isApart } from "./apart.ts";
import { canLimit, limit } from "./limits.ts";
import { below, listProcesses } from "./processes.ts";

const MEGABYTES = 256;
const LARGEST_PIECE = 2 ** 20;
const TAKE_EVERY_MS = 5;

export type Disk = { kind: string; fill(): Promise<void>; free(): Promise<void> };

/** The disk under the folder; none where the system has neither way. */
export async function openDisk(
  parts: AsyncDisposableStack,
  folder: string,
  serverPid: () => number | undefined,
): Promise<Disk | undefined> {
  if (isApart()) {
    const run = promisify(execFile);
    await run("mount", ["-t", "tmpfs", "-o", `size=${MEGABYTES}m`, "drill", folder]);
    parts.defer(async () => void (await run("umount", ["--lazy", folder])));
    return createSmallDisk(folder);
  }
  async function serverProcesses() {
    const pid = serverPid();
    return pid ? [pid, ...below(pid, await listProcesses()).map((one) => one.pid)] : [];
  }
  return canLimit() ? createQuota(serverProcesses) : undefined;
}

function createSmallDisk(folder: string): Disk {
  const ballast = join(folder, "ballast");
  let isFull = false;
  let filling = Promise.resolve();

  /** Fills the disk: with large pieces while they fit, then with smaller ones. */
  async function takeRest(file: FileHandle): Promise<void> {
    for (let size = LARGEST_PIECE; size >= 1; ) {
      const piece = Buffer.alloc(size);
      const isTaken = await file.write(piece).then(
        () => true,
        (error: NodeJS.ErrnoException) => {
          if (error.code === "ENOSPC") return false;
          throw error;
        },
      );
      size = isTaken ? Math.min(size * 2, LARGEST_PIECE) : Math.floor(size / 16);
    }
  }
  return {
    kind: `a disk of ${MEGABYTES} MB`,
    async fill() {
      isFull = true;
      const file = await open(ballast, "w");
      await takeRest(file);
      const keepFull = async () => {
        // Keep filling, since the server's own clean-up keeps freeing space.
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
  let lift: (() => Promise<unknown>) | undefined;
  return {
    kind: "the usual disk, with a limit on what the server's processes write",
    async fill() {
      lift = await limit(await serverProcesses(), "fsize", 0);
    },
    async free() {
      await lift?.();
    },
  };
}
