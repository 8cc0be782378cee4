// Lowers the resource limits of running processes. Only Linux can do this from outside.
import { execFile, spawnSync } from "node:child_process";
import { promisify } from "node:util";

type Limit = "fsize" | "nofile";

export const canLimit = () => spawnSync("prlimit", ["--version"]).status === 0;

/** Returns a function that lifts the limit. Processes that exit meanwhile are skipped. */
export async function limit(pids: readonly number[], name: Limit, most: number) {
  const setAll = (value: string | number) =>
    Promise.allSettled(pids.map((pid) => prlimit(pid, `--${name}=${value}:`)));
  const before = await prlimit(pids[0]!, `--${name}`, "--raw", "--noheadings", "--output", "SOFT");
  await setAll(most);
  return () => setAll(before);
}

async function prlimit(pid: number, ...args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)("prlimit", ["--pid", `${pid}`, ...args]);
  return stdout.trim();
}
