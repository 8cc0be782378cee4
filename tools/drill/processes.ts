// Which processes run below the server, and which of them outlived it.
import { execFile } from "node:child_process";
import { promisify } from "node:util";

export type Process = { pid: number; parent: number; megabytes: number; command: string };

/** Every process but those that have ended and wait to be noticed. */
export async function listProcesses(): Promise<Process[]> {
  const columns = "pid=,ppid=,stat=,rss=,args=";
  const options = { maxBuffer: 64 * 1024 * 1024 };
  const { stdout } = await promisify(execFile)("ps", ["-A", "-ww", "-o", columns], options);
  return stdout.split("\n").flatMap((line) => {
    const found = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(\d+)\s+(.*)$/.exec(line);
    if (!found || found[3]?.startsWith("Z")) return [];
    const [pid, parent, , kilobytes] = found.slice(1).map(Number) as [number, number, 0, number];
    return [{ pid, parent, megabytes: kilobytes / 1024, command: found[5] ?? "" }];
  });
}

export function below(pid: number, all: readonly Process[]): Process[] {
  const children = all.filter(({ parent }) => parent === pid);
  return children.flatMap((child) => [child, ...below(child.pid, all)]);
}

const LOOK_EVERY_MS = 500;

/** Remembers all that ever ran below the server, since a process whose parent is gone names it no more. */
export function watchProcesses(serverPid: () => number | undefined) {
  const seen = new Map<number, string>();

  async function look() {
    const all = await listProcesses();
    const pid = serverPid();
    const present = pid === undefined ? [] : below(pid, all);
    for (const { pid, command } of present) seen.set(pid, command);
    return { all, present };
  }
  const timer = setInterval(() => void look().catch(() => {}), LOOK_EVERY_MS);

  return {
    /** Those that still run, but no longer below the server. */
    async left(): Promise<Process[]> {
      const { all, present } = await look();
      const server = serverPid();
      return all.filter(
        (one) => one.pid !== server && seen.get(one.pid) === one.command && !present.includes(one),
      );
    },
    stop: () => clearInterval(timer),
  };
}
