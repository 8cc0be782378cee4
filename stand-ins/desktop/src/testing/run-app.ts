// Runs an app on the stand-in for a test, in a temporary home.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { connectControl } from "../launch/control-client.ts";
import { type LaunchOptions, launchApp } from "../launch/launch.ts";

export const EXAMPLE_APP = join(import.meta.dirname, "../../example");
const OPEN_APP = join(import.meta.dirname, "open-app.ts");

export type RunningApp = Awaited<ReturnType<typeof runApp>>;

/** Without `app`, it is the example app with a channel that runs a test's code in the main process. */
export async function runApp(options: Partial<LaunchOptions> = {}) {
  const home = options.home ?? (await mkdtemp(join(tmpdir(), "desktop-stand-in-")));
  let output = "";
  const onOutput = (text: string) => (output += text);
  const launched = launchApp({ app: OPEN_APP, headless: true, onOutput, ...options, home });
  async function stop() {
    await launched.stop();
    if (!options.home) await rm(home, { recursive: true, maxRetries: 10, force: true });
  }
  const report = await launched.loaded().catch(async (cause) => {
    await stop();
    throw new Error(`The app didn't start:\n${output}`, { cause });
  });
  const control = connectControl(report.control);
  const [pageId, viewId] = (await control.windows())[0]!.layers.map((layer) => layer.pageId);

  return {
    launched,
    report,
    control,
    stop,
    output: () => output,
    pageId: pageId!,
    viewId: viewId!,
    inPage: (code: string) => control.evaluate(pageId!, code),
    /** Runs a function in the main process. It is sent as text, so it sees only its arguments. */
    async inMain<Args extends unknown[], Result>(
      work: (electron: typeof Electron.CrossProcessExports, ...args: Args) => Result,
      ...args: Args
    ) {
      const { value, error } = await control.invokeFromFrame(pageId!, "run", String(work), args);
      if (error) throw new Error(error);
      return value as Awaited<Result>;
    },
  };
}
