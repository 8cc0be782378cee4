import { type ChildProcess, spawn } from "node:child_process";
import { windowsProgram } from "./windows-program.ts";

/**
 * Kills a program with all that it started. Windows finds that by itself; elsewhere the program must
 * lead its own process group. Another signal only asks them to end, except on Windows.
 */
export function killTree(head: ChildProcess, signal: NodeJS.Signals = "SIGKILL"): void {
  const { pid } = head;
  if (pid === undefined) return;
  if (process.platform === "win32") {
    const args = ["/pid", `${pid}`, "/t", "/f"];
    spawn(windowsProgram("taskkill"), args, { stdio: "ignore", windowsHide: true })
      .on("error", () => head.kill())
      .unref();
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    head.kill(signal);
  }
}
