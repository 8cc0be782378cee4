// The app's main process: `node main.ts APP [ARGUMENTS...]`, with the settings in the environment.
// APP is a folder with a package.json, or the main module itself.
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync } from "node:fs";
import { createRequire, registerHooks } from "node:module";
import { release } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { type Manifest, readManifest } from "./app/identity.ts";
import { ignoreGone } from "./chromium/connection.ts";
import { findChromium } from "./chromium/find.ts";
import { patient } from "./patience.ts";
import { startRemote } from "./remote/server.ts";
import { createRuntime, type Runtime } from "./runtime.ts";
import {
  API_KEY,
  type LauncherMessage,
  SETTINGS_VARIABLE,
  type Settings,
  takeSettings,
} from "./settings.ts";

/** The Chromium of the runtime version whose typings are pinned. */
const CHROME_VERSION = "156.0.0.0";
/** How long an app may take to quit once its Chromium or its launcher is gone. */
const LAST_QUIT_MS = 15_000;

try {
  await run();
} catch (error) {
  console.error(error instanceof Error && !error.cause ? error.message : error);
  process.exit(1);
}

async function run() {
  const [appPath = ".", ...args] = process.argv.slice(2);
  const settings = { token: randomBytes(24).toString("hex"), ...takeSettings(process.env) };
  const startEnvironment = { ...process.env };
  const manifest = readManifest(appPath);
  const program = await findChromium();
  const ownArgs = settings.packaged ? [] : [appPath];
  dressProcess(settings, manifest, [...ownArgs, ...args]);

  const tellLauncher = (message: LauncherMessage) => {
    if (process.connected) process.send?.(message, () => {});
  };
  const runtime = createRuntime({
    settings,
    manifest,
    program,
    tellLauncher,
    onLost(sentence) {
      console.error(sentence);
      process.exitCode = 1;
      quitForGood(runtime);
    },
    relaunch(given, execPath) {
      if (execPath)
        return void process.once("exit", () => spawn(execPath, given, { stdio: "ignore" }));
      const args = given[0] === ownArgs[0] ? given.slice(1) : given;
      if (process.connected) return tellLauncher({ kind: "relaunch", args });
      const env = { ...startEnvironment, [SETTINGS_VARIABLE]: JSON.stringify(settings) };
      const command = [...process.execArgv, import.meta.filename, appPath, ...args];
      process.once("exit", () => spawn(process.execPath, command, { env, stdio: "inherit" }));
    },
  });
  followProcess(runtime);
  await loadApp(runtime, manifest);
  // A second start has asked to quit by now, and needs neither a Chromium nor a port.
  if (runtime.lifecycle.isQuitting()) return;

  const remote = await startRemote(runtime, settings);
  settings.port = remote.port;
  tellLauncher({ kind: "listening", port: remote.port });
  if (!process.connected) console.log(`Open ${remote.viewer}`);
  whenFirstWindowHasLoaded(runtime, async () => {
    const { browser } = await runtime.sessions.partition("").open();
    const folders = { home: settings.home, userData: runtime.app.getPath("userData") };
    const { viewer, control } = remote;
    const addresses = { viewer, control, debugging: await browser.debuggingAddress };
    tellLauncher({ kind: "loaded", report: { pid: process.pid, ...folders, ...addresses } });
  });
  // Chromium starts while the app does its first work. A failure is reported through `onLost`.
  runtime.sessions.partition("").open().catch(ignoreGone);
  runtime.lifecycle.becomeReady();
}

/** Makes the process look as it does in the real runtime, with all its folders below the home. */
function dressProcess({ home, resources }: Settings, manifest: Manifest, args: string[]) {
  mkdirSync(home, { recursive: true });
  for (const name of Object.keys(process.env)) {
    if (/^(XDG_.*_(HOME|DIRS?)|APPDATA|LOCALAPPDATA)$/.test(name)) delete process.env[name];
  }
  process.env[process.platform === "win32" ? "USERPROFILE" : "HOME"] = home;
  process.argv = [process.execPath, ...args];
  const { version } = createRequire(import.meta.url)("electron/package.json");
  Object.assign(process.versions, { electron: version, chrome: CHROME_VERSION });
  Object.assign(process, {
    type: "browser",
    resourcesPath: resources ?? join(manifest.folder, "resources"),
    getSystemVersion: release,
  });
}

function followProcess(runtime: Runtime) {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
    process.on(signal, () => runtime.app.quit());
  process.on("disconnect", () => quitForGood(runtime));
  process.on("message", (message) => message === "quit" && runtime.app.quit());
  // The real runtime survives both of these, and shows the first unless the app listens for it.
  process.on("uncaughtException", (error) => {
    if (process.listenerCount("uncaughtException") > 1) return;
    // With its launcher gone, writing this to the closed pipe would only raise it again.
    if ((error as NodeJS.ErrnoException).code === "EPIPE") return;
    console.error("Uncaught exception in the main process:", error);
    const title = "A JavaScript error occurred in the main process";
    runtime.electron.dialog.showErrorBox(title, error?.stack ?? String(error));
  });
  process.on("unhandledRejection", (reason) => {
    if (process.listenerCount("unhandledRejection") > 1) return;
    console.error("Unhandled rejection in the main process:", reason);
  });
}

function quitForGood({ app }: Runtime) {
  setTimeout(() => app.exit(1), patient(LAST_QUIT_MS));
  app.quit();
}

/** Ready waits for this, and so for the main module's top-level awaits. */
async function loadApp({ electron }: Runtime, { main }: Manifest) {
  Object.assign(globalThis, { [API_KEY]: electron });
  const url = new URL("electron.ts", import.meta.url).href;
  registerHooks({
    resolve: (specifier, context, next) =>
      /^electron(\/(main|common))?$/.test(specifier)
        ? { url, shortCircuit: true }
        : next(specifier, context),
  });
  // Loaded now, so that a `require` never meets it half loaded by an `import`.
  await import(url);
  await import(pathToFileURL(main).href).catch((cause) => {
    throw new Error("The app's main module failed to load.", { cause });
  });
}

function whenFirstWindowHasLoaded({ app }: Runtime, then: () => void) {
  const loaded = new Promise<void>((resolve) => {
    app.on("browser-window-created", (_event, window) => {
      window.webContents.once("did-finish-load", () => resolve());
    });
  });
  void loaded.then(then);
}
