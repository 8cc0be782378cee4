// `--electron`: packs the test build with Electron's own program, and runs that on the stand-in cloud.
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { globSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { RELEASE_FOLDER } from "../build/packager-settings.ts";
import { Problem, type StartOptions } from "./options.ts";
import { ROOT } from "./places.ts";
import { startStandIns } from "./stand-ins.ts";
import type { TestBuild } from "./test-build.ts";

/**
 * Rejects when the child exits with anything but 0. The error then carries the child's `stdout`
 * and `stderr`, which `pack` quotes.
 */
const runNode = (args: string[], env: Environment) =>
  promisify(execFile)(process.execPath, args, { cwd: ROOT, env });

/** Returns the app's exit code. */
export async function runOnElectron(options: StartOptions): Promise<number> {
  const electron = await fetchElectron(options.env);
  const standIns = await startStandIns(options);
  try {
    // `build` is set here because `readOptions` turns `packaged` on whenever `--electron` is
    // given, and `startStandIns` makes a build for that.
    const program = await pack(standIns.build!, electron, options.env);
    console.log(`The app's home folder is ${standIns.home}. Ctrl-C here ends everything.`);
    const app = spawn(program, options.appArgs, { env: standIns.env, stdio: "inherit" });
    // A handler replaces Node's own ending on these signals. This process therefore lives on until
    // the app has exited, and the `finally` below gets its turn.
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => app.kill());
    // The code is null when a signal ended the app, and that counts as 1.
    const [code] = await once(app, "exit");
    return code ?? 1;
  } finally {
    // Runs after a failed packing too, so neither the cloud nor the test build outlasts this call.
    await standIns.stop();
  }
}

/** Returns the folder of Electron's program, which its package downloads when first required. */
async function fetchElectron(env: Environment): Promise<string> {
  console.log("Looking for Electron's program, which is downloaded the first time...");
  await runNode(["--eval", 'require("electron")'], env).catch((cause) => {
    throw new Problem(
      "Electron's program can't be downloaded on this computer; npm start -- --packaged runs the same build on the stand-in runtime.",
      { cause },
    );
  });
  // Electron's package heeds the same variable, so a caller's own copy of the program wins over
  // the downloaded one.
  return env["ELECTRON_OVERRIDE_DIST_PATH"] ?? join(ROOT, "node_modules/electron/dist");
}

/** Returns the path of the packed app's program. */
async function pack({ project, identity }: TestBuild, electron: string, env: Environment) {
  console.log("Packing the app...");
  const packager = join(ROOT, "node_modules/electron-builder/cli.js");
  await runNode(
    [packager, "--projectDir", project, "--dir", `-c.electronDist=${electron}`],
    env,
  ).catch((cause) => {
    throw new Problem(`The app couldn't be packed.\n${cause.stdout}${cause.stderr}`, { cause });
  });
  const cwd = join(project, RELEASE_FOLDER);
  // One pattern for each platform's output folder, such as `linux-unpacked` or `mac-arm64`. The
  // matches are relative to `cwd`, hence the join at the end.
  const places = [`linux*/${identity.artifactPrefix}`, "mac*/*.app/Contents/MacOS/*", "win*/*.exe"];
  const [program] = globSync(places, { cwd });
  if (!program) throw new Problem(`The packager left no program in ${cwd}.`);
  return join(cwd, program);
}
