// Starts an app on the stand-in in a process of its own, and starts it again when it relaunches.
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { patient } from "../patience.ts";
import { identityOf } from "../process-identity.ts";
import {
  type LauncherMessage,
  type Report,
  SETTINGS_VARIABLE,
  type Settings,
} from "../settings.ts";

export type LaunchOptions = Settings & {
  /** A folder with a package.json, or the main module itself. */
  app: string;
  /** The app's own arguments. */
  args?: string[];
  /** The app's whole environment; by default the caller's. */
  env?: NodeJS.ProcessEnv;
  /** Gets what the app prints. Without it, the app prints to the caller's terminal. */
  onOutput?(text: string): void;
};

export type LaunchedApp = ReturnType<typeof launchApp>;

/** An app may hold its quit for ten seconds. */
const QUIT_GRACE_MS = 15_000;
const CHROMIUM_GRACE_MS = 5000;

export function launchApp({
  app,
  args = [],
  env = process.env,
  onOutput,
  ...given
}: LaunchOptions) {
  const settings = { token: randomBytes(24).toString("hex"), ...given, home: resolve(given.home) };
  let loaded = nextReport();
  let child: ChildProcess;
  let isStopping = false;

  /** Resolves once the process and its Chromiums are gone. */
  async function runOnce(appArgs: string[]) {
    const main = join(import.meta.dirname, "../main.ts");
    const output = onOutput ? "pipe" : "inherit";
    child = spawn(
      process.execPath,
      ["--disable-warning=ExperimentalWarning", main, app, ...appArgs],
      {
        env: { ...env, [SETTINGS_VARIABLE]: JSON.stringify(settings) },
        stdio: ["ignore", output, output, "ipc"],
      },
    );
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding("utf8").on("data", onOutput!);
    }
    const chromiums = new Map<number, string | undefined>();
    let relaunchArgs: string[] | undefined;
    child.on("message", (message: LauncherMessage) => {
      if (message.kind === "listening") settings.port = message.port;
      else if (message.kind === "loaded") loaded.resolve(message.report);
      else if (message.kind === "relaunch") relaunchArgs = message.args;
      else if (message.running) chromiums.set(message.pid, identityOf(message.pid));
      else chromiums.delete(message.pid);
    });
    const [[code]] = await Promise.all([once(child, "exit"), once(child, "disconnect")]);
    await Promise.all([...chromiums].map(([pid, identity]) => outlast(pid, identity)));
    return { code: (code as number | null) ?? 1, relaunchArgs };
  }

  async function run(appArgs: string[]): Promise<number> {
    const { code, relaunchArgs } = await runOnce(appArgs);
    if (loaded.isSettled()) loaded = nextReport();
    if (relaunchArgs && !isStopping) return run(relaunchArgs);
    loaded.reject(new Error(`The app has ended (exit code ${code}) without a loaded window.`));
    return code;
  }

  const exited = run(args);
  return {
    /** The report of the current run, once its first window has loaded. Rejects when the app ends. */
    loaded: () => loaded.promise,
    /** Resolves with the exit code once the app has ended without a relaunch, and left no Chromium. */
    exited,
    /** Quits the app in order, and kills it when that takes too long. */
    async stop(): Promise<number> {
      isStopping = true;
      // Not a signal: on Windows that would end the app at once.
      if (child.connected) child.send("quit", () => {});
      const insist = setTimeout(() => child.kill("SIGKILL"), patient(QUIT_GRACE_MS));
      return exited.finally(() => clearTimeout(insist));
    },
  };
}

function nextReport() {
  const report = Promise.withResolvers<Report>();
  let isSettled = false;
  const settle = () => (isSettled = true);
  report.promise.then(settle, settle);
  return { ...report, isSettled: () => isSettled };
}

/** A Chromium ends by itself when its app is gone, but takes a moment to write its profile. */
async function outlast(pid: number, identity: string | undefined) {
  const deadline = steadyNow() + patient(CHROMIUM_GRACE_MS);
  while (identity && identityOf(pid) === identity) {
    if (steadyNow() > deadline) process.kill(pid, "SIGKILL");
    await pause(20);
  }
}
