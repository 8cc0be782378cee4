// Starts the whole app for the tests of one file, as `npm start -- --headless --json` does.
import { mkdir, mkdtemp, realpath } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, afterEach, beforeEach } from "node:test";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { type LaunchedApp, waitFor, waitLimitMs } from "desktop-stand-in";
import { readOptions } from "../start/options.ts";
import { signInMember } from "../start/sign-in.ts";
import { startStandIns, USUAL_VIEWER_PORT } from "../start/stand-ins.ts";
import { connect } from "./connect.ts";
import { keepEvidence } from "./evidence.ts";
import { createMember } from "./member.ts";

type Options = {
  /** Further options of `npm start`. */
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** False leaves the app at its sign-in screen. */
  signedIn?: boolean;
  /** Runs a test build, as `--packaged` does; `env` also holds the variables of that build. */
  packaged?: boolean;
  /** Keeps message boxes and pickers open until the test answers them, in every run of the app. */
  holdDialogs?: boolean;
  /** Between the pieces of the model's reply. A test has none unless it asks for one. */
  modelPauseMs?: number;
  /** Lays files into the app's home folder before the start. */
  prepare?(home: string): Promise<unknown>;
};

/** Settings of whoever runs the tests, which must not decide their outcome. */
const NOT_INHERITED =
  /^(OMBRELAY_|BRIVANE_|DESKTOP_|OPENCODE_|STAND_IN_(MODEL|FAULTS)|NODE_TEST_|NODE_COMPILE_CACHE)/;

export type TestApp = Awaited<ReturnType<typeof runApp>>;

/**
 * Call it at the top of a test file. Everything stops and is removed after the file's last test. A
 * failure names the folder in which the app's windows and log were kept.
 */
export async function startApp({ args = [], ...options }: Options = {}) {
  const started = new AsyncDisposableStack();
  after(() => started.disposeAsync());
  const isShown = !!process.env["SHOW_WINDOW"];
  const viewerArgs = isShown ? ["--port", String(USUAL_VIEWER_PORT)] : [];
  const app = await runApp(started, {
    modelPauseMs: 0,
    ...options,
    args: [...viewerArgs, ...args],
  });

  beforeEach(() => app.context.setDefaultTimeout(waitLimitMs()));
  afterEach(async (t) => {
    // Its type lacks the error.
    const failure = (t as { error?: Error | null }).error;
    if (!failure) return;
    // The runner prints an error's own properties below its stack.
    const error = failure.cause instanceof Error ? failure.cause : new Error(String(failure.cause));
    failure.cause = Object.assign(error, { kept: await app.keepWhatIsShown() });
    // What it left open, broken or selected must not fail the next test, too.
    app.cloud.changeFaults("");
    await app.restart();
    await app.invoke("runtimeBootstrap");
    const { workspaces } = await app.invoke("workspaceBootstrap");
    const project = workspaces.find(({ path }) => path === app.project);
    if (!project) return;
    await app.invoke("workspaceSetSelected", project.id);
    await app.page.reload();
  });

  if (isShown) {
    console.log(`The tests begin once a browser has opened ${app.viewer}`);
    await waitFor("a browser to open that address", () => app.control.isViewed());
  }
  return app;
}

/** For the bench and the drill. Everything stops and is removed when `started` is disposed of. */
export async function runApp(started: AsyncDisposableStack, asked: Options = {}) {
  const { args = [], env = {}, signedIn = true, packaged, prepare } = asked;
  const data = await realpath(await mkdtemp(join(tmpdir(), "app-")));
  started.defer(() => removeRetrying(data));
  await mkdir(join(data, "home"));
  await prepare?.(join(data, "home"));

  const inherited = Object.entries(process.env).filter(([name]) => !NOT_INHERITED.test(name));
  const usual = ["--headless", "--json", "--data", data, ...(signedIn ? ["--signed-in"] : [])];
  const options = readOptions([...usual, ...(packaged ? ["--packaged"] : []), ...args], {
    ...Object.fromEntries(inherited),
    ...env,
  });
  const standIns = await startStandIns(options, asked.modelPauseMs);
  started.defer(standIns.stop);

  let launched: LaunchedApp = standIns.launch();
  started.defer(async () => void (await launched.stop()));

  const keepWhatIsShown = () => keepEvidence(launched, standIns.outputFile);

  async function connectToApp({ signIn = false } = {}) {
    try {
      const [report] = await Promise.all([launched.loaded(), standIns.pageBuilt]);
      if (signIn) await signInMember(report);
      const run = await connect(report);
      if (asked.holdDialogs) await run.control.holdDialogs();
      return run;
    } catch (cause) {
      const printed = await standIns.lastOutput();
      const error = new Error(`The app didn't start. It printed:\n${printed}`, { cause });
      throw Object.assign(error, { kept: await keepWhatIsShown() });
    }
  }

  const app = Object.assign(await connectToApp({ signIn: options["signed-in"] }), {
    cloud: standIns.cloud,
    /** The selected project's folder: the example "garden", unless --workspace names another. */
    project: options.workspace ?? join(standIns.home, "Examples", "garden"),
    /** Of a packaged app: `process.resourcesPath`. */
    resources: standIns.build?.installed.resources,
    /** Holds what the app printed. */
    outputFile: standIns.outputFile,

    /** Keeps pictures and texts of the windows, and the log, in a new folder that it returns. */
    keepWhatIsShown,

    /** Quits the app, and resolves to its exit code. */
    quit: () => launched.stop(),
    /** Quits the app and starts it again on the same data and the same cloud. */
    async restart(again: Pick<Options, "env"> & { appArgs?: string[] } = {}) {
      await launched.stop();
      launched = standIns.launch(again.appArgs ?? [], again.env);
      Object.assign(app, await connectToApp());
    },
    /** Waits for an app that starts itself again. */
    async relaunched() {
      const { pid } = app;
      await waitFor("the app to start again", async () => (await launched.loaded()).pid !== pid);
      Object.assign(app, await connectToApp());
    },
    /** Starts the app a second time while it runs, and resolves to that start's exit code. */
    secondStart: (...appArgs: string[]) => standIns.launch(appArgs).exited,
  });
  return Object.assign(
    app,
    createMember(() => app.page),
  );
}
