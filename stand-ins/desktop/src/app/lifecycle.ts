// Ready, quit, exit and relaunch, in the order of the real runtime.
import type { App } from "electron";
import { raise } from "../api/events.ts";
import type { Context } from "../context.ts";

type Needs = Pick<Context, "app"> & {
  /** Resolves with false when a window refuses to close. */
  closeWindows(): Promise<boolean>;
  stopBrowsers(): Promise<void>;
  /** Arranges one more start of the app for when this process has ended. */
  relaunch(args: string[], execPath?: string): void;
};

export function createLifecycle({ app, closeWindows, stopBrowsers, relaunch }: Needs) {
  const ready = Promise.withResolvers<void>();
  let isReady = false;
  let isQuitting = false;

  async function finishQuit() {
    if (!(await closeWindows()) || raise(app, "will-quit")) {
      isQuitting = false;
      return;
    }
    await stopBrowsers();
    exit(Number(process.exitCode ?? 0));
  }

  function quit() {
    if (isQuitting) return;
    isQuitting = true;
    if (raise(app, "before-quit")) isQuitting = false;
    else void finishQuit();
  }

  function exit(code = 0) {
    raise(app, "quit", {}, code);
    process.exit(code);
  }

  return {
    members: {
      isReady: () => isReady,
      whenReady: () => ready.promise,
      quit,
      exit,
      relaunch: (options) => relaunch(options?.args ?? process.argv.slice(1), options?.execPath),
    } satisfies Partial<App>,
    isQuitting: () => isQuitting,
    becomeReady() {
      isReady = true;
      raise(app, "will-finish-launching");
      ready.resolve();
      raise(app, "ready", {}, {});
    },
    lastWindowClosed() {
      if (isQuitting) return;
      if (app.listenerCount("window-all-closed") === 0) app.quit();
      else raise(app, "window-all-closed");
    },
  };
}
