// On Linux the drill has mounts and a network of its own: the disk that it fills is seen by nobody else and
// goes with the last process, however that ends, and no request leaves the computer.
import { spawnSync } from "node:child_process";
import { tmpdir } from "node:os";

const MARK = "DRILL_IS_APART";

export const isApart = () => process.env[MARK] === "1";

/** Starts this program anew there. Comes back when it is there, or when the system won't have it. */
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
