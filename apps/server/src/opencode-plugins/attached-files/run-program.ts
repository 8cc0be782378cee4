import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { killTree } from "@ombrelay/foundation/process/kill-tree";
import { isNotInstalled } from "@ombrelay/foundation/process/not-installed";
import { findOnWindows, launchOf } from "../../agent/connectors/launch.ts";

/** A script may go through a year's data. The member can stop it at any time. */
const LIMIT_MS = 10 * 60_000;
const MAX_OUTPUT_CHARS = 30_000;

type Options = { cwd: string; env: Environment; signal: AbortSignal; limitMs?: number };

/** Runs a program without a shell. Returns its output and how it ended, in words for the model. */
export async function runProgram(
  [program = "", ...args]: readonly string[],
  { cwd, env, signal, limitMs = LIMIT_MS }: Options,
): Promise<string> {
  signal.throwIfAborted();
  const installed = process.platform === "win32" ? findOnWindows(program, env) : program;
  if (!installed) throw notInstalled(program);
  const launch = launchOf(installed, args, env);
  const child = spawn(launch.file, launch.args, {
    cwd,
    env,
    stdio: ["ignore", "pipe", "pipe"],
    // In a process group of its own, so that what it starts can be ended with it.
    detached: process.platform !== "win32",
    windowsHide: true,
    windowsVerbatimArguments: launch.verbatim,
  });
  let printed = 0;
  /** The end of it: after all the progress stands the result, or what went wrong. */
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text: string) => {
      printed += text.length;
      output = (output + text).slice(-MAX_OUTPUT_CHARS);
    });
  }
  const stopped = AbortSignal.any([signal, AbortSignal.timeout(limitMs)]);
  const stop = () => {
    killTree(child);
    // A process that left the group may still hold the pipes open.
    for (const stream of [child.stdout, child.stderr]) stream.destroy();
  };
  stopped.addEventListener("abort", stop);
  try {
    await once(child, "close");
  } catch (error) {
    throw isNotInstalled(error, program) ? notInstalled(program) : error;
  } finally {
    stopped.removeEventListener("abort", stop);
  }
  signal.throwIfAborted();
  const cut = printed > MAX_OUTPUT_CHARS ? "(Only the end of the output is shown.)\n" : "";
  const ending = stopped.aborted
    ? `It was stopped after ${limitMs / 1000} seconds.`
    : `It ended with ${child.signalCode ?? `exit code ${child.exitCode}`}.`;
  return `${cut}${output.trimEnd()}\n\n${ending}`.trimStart();
}

const notInstalled = (program: string) =>
  new Error(`The file can't be run: the program it needs is not installed (${program}).`);
