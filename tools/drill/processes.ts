// Which processes run below the server, and which of them outlived it.
import { execFile } from "node:child_process";
import { promisify } from "node:util";

type Process = { pid: number; parent: number; megabytes: number; command: string };

/** Every process except zombies. */
export async function listProcesses(): Promise<Process[]> {
  const columns = "pid=,ppid=,stat=,rss=,args=";
  const options = { maxBuffer: 64 * 1024 * 1024 };
  const { stdout } = await promisify(execFile)("ps", ["-A", "-ww", "-o", columns], options);
  return stdout.split("\n").flatMap((line) => {
    const found = /^\s*(\d+)\s+(\d+)\s+([^Z]\S*)\s+(\d+)\s+(.*)$/.exec(line);
    if (!found) return [];
    const [, pid, parent, , kilobytes, command = ""] = found;
    const megabytes = Number(kilobytes) / 1024;
    return [{ pid: Number(pid), parent: Number(parent), megabytes, command }];
  });
}

export const megabytesOfProcess = async (pid: number | undefined): Promise<number> =>
  (await listProcesses()).find((one) => one.pid === pid)?.megabytes ?? 0;

export function below(pid: number, all: readonly Process[]): Process[] {
  const children = all.filter(({ parent }) => parent === pid);
  return children.flatMap((child) => [child, ...below(child.pid, all)]);
}

const LOOK_EVERY_MS = 500;

/** Remembers all that ever ran below the server: once its parent is gone, nothing tells whose it was. */
export function watchProcesses(serverPid: () => number | undefined) {
  const seen = new Map<number, string>();

  async function look() {
    const all = await listProcesses();
    const pid = serverPid();
    const present = pid === undefined ? [] : below(pid, all);
    for (const { pid, command } of present) seen.set(pid, command);
    // The id of an exited process may be reused.
    const running = new Set(all.map((one) => one.pid));
    for (const pid of seen.keys()) if (!running.has(pid)) seen.delete(pid);
    return { all, present };
  }
  const timer = setInterval(() => void look().catch(() => {}), LOOK_EVERY_MS);

  return {
    /** Call it before a kill: a process that started since the last look would go unnoticed. */
    look,
    /** Those that still run, but no longer below the server. */
    async left(): Promise<Process[]> {
      const { all, present } = await look();
      return all.filter((one) => seen.get(one.pid) === one.command && !present.includes(one));
    },
    stop: () => clearInterval(timer),
  };
}
