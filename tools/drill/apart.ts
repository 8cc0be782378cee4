// On Linux the drill runs in its own mount and network namespaces. The disk that it fills is
// invisible to others and disappears with the last process, and no request leaves the computer.
import { spawnSync } from "node:child_process";
import { tmpdir } from "node:os";

const MARK = "DRILL_IS_APART";

export const isApart = () => process.env[MARK] === "1";

/**
 * Restarts this program in the namespaces. Returns when it is already there, or the system refuses.
 */
export function moveApart(): void {
  if (process.platform !== "linux" || isApart()) return;
  const asRoot = process.getuid?.() === 0 ? [] : ["--user", "--map-root-user"];
  const apart = ["unshare", ...asRoot, "--mount", "--net", "sh", "-c"];
  const attempt = [...apart.slice(1), 'ip link set lo up && mount -t tmpfs drill "$0"', tmpdir()];
  if (spawnSync("unshare", attempt).status !== 0) return;
  const program = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const command = [...apart, 'ip link set lo up && exec "$0" "$@"', ...program];
  process.execve?.("/usr/bin/env", ["env", ...command], { ...process.env, [MARK]: "1" });
}
