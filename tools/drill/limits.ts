// Takes from running processes what a computer runs out of. Only Linux can do this from outside.
import { execFile, spawnSync } from "node:child_process";
import { promisify } from "node:util";

type Limit = "fsize" | "nofile";

export const canLimit = () => spawnSync("prlimit", ["--version"]).status === 0;

/** Answers the way to lift the limit again. Processes that end meanwhile are passed over. */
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
