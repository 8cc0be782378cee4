import { readFileSync } from "node:fs";

/** Names a running process, on Linux with its start time, since ids are reused. Nothing once it has ended. */
export function identityOf(pid: number): string | undefined {
  try {
    process.kill(pid, 0);
    if (process.platform !== "linux") return String(pid);
    const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ");
    return fields[0] === "Z" ? undefined : `${pid} ${fields[19]}`;
  } catch {
    return undefined; // no such process
  }
}
