// Ends engines from outside the server: those an earlier run left, and this run's when the app has to
// end at once. Windows finds them in the pid file, the other systems in the process list.
import { execFile, spawnSync } from "node:child_process";
import { promisify } from "node:util";
import { ENGINE_WATCHDOG } from "@ombrelay/foundation/process/engine-watchdog";
import type { EnginePidFile } from "./engine-pid-file.ts";

export type EngineProcesses = {
  /** Told of each engine that this run starts. */
  noteSpawn(pid: number, program: string): void;
  /** Ends what earlier runs left. With `ownRuns`, an engine of this run is running and is spared. */
  endLeftovers(ownRuns: boolean): Promise<void>;
  /** Ends this run's engines before it returns. `program` is the one started last. */
  killOwn(program: string): void;
};

export function createWindowsEngineProcesses(
  pidFile: Pick<EnginePidFile, "record" | "killRecorded">,
): EngineProcesses {
  return {
    noteSpawn: pidFile.record,
    async endLeftovers(ownRuns) {
      // The file doesn't tell one run's engines from another's.
      if (!ownRuns) pidFile.killRecorded();
    },
    killOwn: () => void pidFile.killRecorded(),
  };
}

const PS_ARGS = ["-A", "-ww", "-o", "pid=,ppid=,args="];
const PS_OPTIONS = { encoding: "utf8", timeout: 5000, maxBuffer: 64 * 1024 * 1024 } as const;

/** `shipped` are the app's own programs: an engine that the member runs themselves is left alone. */
export function createPosixEngineProcesses(shipped: readonly string[]): EngineProcesses {
  return {
    noteSpawn() {},
    async endLeftovers(ownRuns) {
      const { stdout } = await promisify(execFile)("ps", PS_ARGS, PS_OPTIONS);
      for (const { pid, isOwn, isWatched } of enginesIn(stdout, shipped)) {
        // Another app on other folders, or a server that runs by itself, may run the same program.
        if (isOwn ? !ownRuns : !isWatched) killTree(pid);
      }
    },
    // By the list and not by a noted pid: the server tells of an engine only once it listens.
    killOwn(program) {
      const listed = spawnSync("ps", PS_ARGS, PS_OPTIONS).stdout ?? "";
      for (const { pid, isOwn } of enginesIn(listed, [program])) {
        if (isOwn) killTree(pid);
      }
    },
  };
}

/** The processes that run one of the programs as an engine, directly or through an interpreter. */
function enginesIn(processList: string, programs: readonly string[]) {
  return [...processList.matchAll(/^ *(\d+) +(\d+) (.*)$/gm)]
    .filter(([, , , command]) => programs.some((path) => command?.includes(`${path} serve --`)))
    .map(([, pid, parent]) => ({
      pid: Number(pid),
      isOwn: Number(parent) === process.pid,
      /** Its starter lives: otherwise the watchdog would have ended it, and be gone. */
      isWatched: `${processList}\n`.includes(`${ENGINE_WATCHDOG} ${pid}\n`),
    }));
}

/** An engine leads a process group, which holds what it started. */
function killTree(pid: number): void {
  for (const target of [-pid, pid]) {
    try {
      process.kill(target, "SIGKILL");
    } catch {
      // It is gone already, or belongs to another user.
    }
  }
}
