// One engine process: the tail of its output, its exit, and stopping it.
import { spawn } from "node:child_process";
import type { Launch } from "../../agent/connectors/launch.ts";
import { withoutControlSequences } from "./control-sequences.ts";
import { endTree, endWithThisProcess, LEADS_A_GROUP } from "./process-tree.ts";

/** In characters. */
const OUTPUT_TAIL = 8192;
/**
 * How long to wait for output after the exit. The streams never end if a child process holds them.
 */
const LAST_WORDS_MS = 250;

export type EngineExit = {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** The tail of its output. */
  output: string;
};

/** Throws when the system refuses at once; otherwise the child reports a failed start as "error". */
export function startEngineChild(
  { file, args, verbatim }: Launch,
  options: { cwd: string | undefined; env: Record<string, string> },
) {
  const child = spawn(file, args, {
    ...options,
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
    detached: LEADS_A_GROUP,
  });
  child.on("error", () => {});
  const callOffWatch = endWithThisProcess(child);

  let tail = "";
  // Escape sequences are stripped only on reading, since one may arrive in two chunks.
  const lastOutput = () => withoutControlSequences(tail);
  // A program that couldn't be started may have no streams.
  const streams = [child.stdout, child.stderr].filter((stream) => stream != null);
  for (const stream of streams) {
    stream.setEncoding("utf8").on("data", (text: string) => {
      tail = (tail + text).slice(-OUTPUT_TAIL);
    });
  }

  let ending: Promise<void> | undefined;
  const end = () => {
    ending ??= endTree(child).finally(callOffWatch);
    return ending;
  };

  let exit: EngineExit | undefined;
  const listeners: ((exit: EngineExit) => void)[] = [];
  child.once("exit", (code, signal) => {
    void end();
    const tell = () => {
      clearTimeout(limit);
      if (exit) return;
      exit = { code, signal, output: lastOutput() };
      for (const listener of listeners.splice(0)) listener(exit);
    };
    const limit = setTimeout(tell, LAST_WORDS_MS);
    child.once("close", tell);
  });

  return {
    child,
    streams,
    lastOutput,
    /** False from the moment it is asked to stop. */
    isAlive: () => child.pid !== undefined && ending === undefined,
    /** Calls the listener once; immediately if the engine has already exited. */
    onExit(listener: (exit: EngineExit) => void): void {
      if (exit) listener(exit);
      else listeners.push(listener);
    },
    end,
  };
}

export type EngineChild = ReturnType<typeof startEngineChild>;
