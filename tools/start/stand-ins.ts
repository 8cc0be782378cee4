// Starts what stands around the app, and the app on it. `npm start` and the tests both go through here.
import { randomBytes } from "node:crypto";
import { appendFileSync } from "node:fs";
import { mkdir, readFile, realpath, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { requireFolder } from "@ombrelay/foundation/files/require-folder";
import { sortFaults, startCloud } from "cloud-stand-in";
import { launchApp } from "desktop-stand-in";
import { freePort } from "../../apps/desktop/shell/sign-in/testing/free-port.ts";
import { checkModel } from "./check-model.ts";
import { appEnvironment, rootsOfApp } from "./environment.ts";
import type { StartOptions } from "./options.ts";
import { startPageServer } from "./page-server.ts";
import { DESKTOP } from "./places.ts";
import { listProjects } from "./projects.ts";
import type { TestBuild } from "./test-build.ts";

const APP = join(DESKTOP, "shell", "main.ts");
export const USUAL_VIEWER_PORT = 8787;
/** Between the pieces of an answer, so that it is seen to stream. */
const MODEL_PAUSE_MS = 15;
const LAST_LINES = 20;
/** The server logs every request, which would bury what went wrong. */
const REQUEST_LINE = /^[A-Z]+ \/\S* [23]\d\d /;

/** The cloud and the page outlive the app, which can be launched on them again and again. */
export async function startStandIns(options: StartOptions, modelPauseMs = MODEL_PAUSE_MS) {
  await mkdir(join(options.data, "home"), { recursive: true });
  const data = await realpath(options.data);
  const home = join(data, "home");
  const outputFile = join(data, "app.log");
  // One that a start as root left behind can't be written over.
  await rm(outputFile, { force: true });
  await writeFile(outputFile, "");

  await using started = new AsyncDisposableStack();
  const page = options.packaged
    ? undefined
    : started.adopt(await startPageServer(data), (server) => server.stop());
  const faults = sortFaults(options.env["STAND_IN_FAULTS"] ?? "").known.join();
  // The sign-in's usual port belongs to the whole computer, and several starts may run side by side.
  const callbackPort =
    trustSwitch.oidcCallbackPort(options.env) ||
    (options["signed-in"] || options.headless ? await freePort() : 0);
  const cloud = await startCloud({
    faults,
    otherModel: options.model,
    pauseMs: modelPauseMs,
    tokenSeconds: options.tokenSeconds,
    signInsFile: join(data, "cloud-sign-ins.json"),
    artifactsFile: join(data, "cloud-artifacts"),
    updates: join(data, "updates"),
    callbackPort,
  });
  started.defer(cloud.stop);
  if (options.model) await checkModel(cloud);

  let build: TestBuild | undefined;
  if (options.packaged) {
    // Loaded only now: it brings much of the server with it, which a usual start would wait for.
    const { makeTestBuild } = await import("./test-build.ts");
    const variables = { ...options.env, DESKTOP_OIDC_CALLBACK_PORT: String(callbackPort) };
    build = started.adopt(await makeTestBuild(data, cloud, variables), ({ remove }) => remove());
  }

  const env = appEnvironment({
    callers: options.env,
    home,
    cloud,
    sources: page && { pageUrl: page.url, callbackPort },
    // Each build has other paths, so its compiled code would pile up in the lasting cache.
    compileCache: build && join(build.folder, "compiled"),
  });
  const roots = rootsOfApp(env, home, build?.identity);
  // The app says so itself, but in a box that nobody would look for in the viewer.
  requireFolder(roots.userData);
  await listProjects(roots, options.workspace);
  // Each launch has the same viewer address, so an open viewer shows the next run, too.
  const token = randomBytes(24).toString("hex");
  const running = started.move();

  return {
    cloud,
    home,
    /** Rejects when the page can't be bundled. */
    pageBuilt: page?.built,
    /** The test build of `--packaged`. */
    build,
    /** The environment that the app is started in. */
    env,
    /** Holds what the app prints. */
    outputFile,
    async lastOutput() {
      const text = await readFile(outputFile, "utf8").catch(() => "");
      const lines = text
        .trimEnd()
        .split("\n")
        .filter((line) => !REQUEST_LINE.test(line));
      return lines.slice(-LAST_LINES).join("\n");
    },
    launch: (args = options.appArgs, moreEnv: NodeJS.ProcessEnv = {}) =>
      launchApp({
        ...(build?.installed ?? { app: APP }),
        args,
        env: { ...env, ...moreEnv },
        home,
        token,
        headless: options.headless,
        port: options.port ?? (options.headless ? 0 : USUAL_VIEWER_PORT),
        debugging: options.json,
        onOutput: (text) => appendFileSync(outputFile, text),
      }),
    stop: () => running.disposeAsync(),
  };
}
