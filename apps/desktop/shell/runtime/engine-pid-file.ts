// The engines that this app started on Windows. One that a crash or a forced quit left behind is found
// by it and ended; elsewhere the list of processes tells which program each one runs.
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { win32 } from "node:path";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { windowsProgram } from "@ombrelay/foundation/process/windows-program";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { replaceFileNow } from "./replace-file-now.ts";

type RecordedEngine = {
  pid: number;
  /** The program's name, by which the system lists the process. */
  image: string;
};

type Outcome = "killed" | "spared" | "kept" | "gone";

type Needs = {
  filePath: string;
  run?: (command: string, args: string[]) => { status: number | null; stdout: string };
  isAlive?: (pid: number) => boolean;
  log?: (line: string) => void;
};

export type EnginePidFile = ReturnType<typeof createEnginePidFile>;

/** Everything here is done when the call returns, since a quit may not wait. */
export function createEnginePidFile({
  filePath,
  run = (command, args) =>
    spawnSync(windowsProgram(command), args, { encoding: "utf8", windowsHide: true }),
  isAlive = isRunning,
  log = console.warn,
}: Needs) {
  function list(): RecordedEngine[] {
    try {
      const stored: unknown = JSON.parse(readFileSync(filePath, "utf8"));
      return Array.isArray(stored) ? stored.filter(isRecordedEngine) : [];
    } catch {
      return [];
    }
  }

  function write(engines: RecordedEngine[]): void {
    try {
      replaceFileNow(filePath, JSON.stringify(engines));
    } catch (error) {
      log(`engine pid file: could not write ${filePath}: ${(error as Error).message}`);
    }
  }

  /** Ends the engine, unless its number now belongs to another program. */
  function end({ pid, image }: RecordedEngine): Outcome {
    if (!isAlive(pid)) return "gone";
    const listed = run("tasklist", ["/FI", `PID eq ${pid}`, "/FO", "CSV", "/NH"]);
    if (listed.status !== 0) {
      log(`engine pid file: could not check pid ${pid}; keeping it for next time`);
      return "kept";
    }
    const found = parseTasklistImageName(listed.stdout, pid);
    if (!found) return "gone";
    if (found !== image) {
      log(`engine pid file: pid ${pid} is now ${found}, not ${image}; leaving it alone`);
      return "spared";
    }
    if (run("taskkill", ["/PID", `${pid}`, "/T", "/F"]).status === 0) return "killed";
    log(`engine pid file: taskkill could not end pid ${pid}; keeping it for next time`);
    return "kept";
  }

  return {
    list,

    record(pid: number | null | undefined, binPath: string): void {
      const engine = { pid, image: engineImageName(binPath) };
      if (!isRecordedEngine(engine)) return;
      write([...list().filter((other) => other.pid !== pid), engine]);
    },

    /** Ends the recorded engines with all that they started, and returns what became of each. */
    killRecorded(): Record<Exclude<Outcome, "gone">, number[]> {
      const byOutcome = Map.groupBy(list(), end);
      write(byOutcome.get("kept") ?? []);
      const pids = (outcome: Outcome) => (byOutcome.get(outcome) ?? []).map(({ pid }) => pid);
      return { killed: pids("killed"), spared: pids("spared"), kept: pids("kept") };
    },
  };
}

function isRecordedEngine(value: unknown): value is RecordedEngine {
  if (!isRecord(value)) return false;
  const { pid, image } = value;
  return Number.isInteger(pid) && Number(pid) > 0 && typeof image === "string" && image !== "";
}

/** How Windows lists the process of a program. */
export function engineImageName(binPath: string): string {
  const name = win32.basename(binPath.trim()).toLowerCase();
  return name === "" || win32.extname(name) ? name : `${name}.exe`;
}

/** The program's name in a line such as `"opencode.exe","4711",…`; none when there is no such line. */
export function parseTasklistImageName(stdout: string, pid: number): string | undefined {
  for (const line of stdout.split(/\r?\n/)) {
    const [, image, listed] = /^"([^"]*)","(\d+)"/.exec(line) ?? [];
    if (Number(listed) === pid) return image?.toLowerCase();
  }
  return undefined;
}
