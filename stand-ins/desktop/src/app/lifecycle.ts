// Ready, quit, exit and relaunch, in the order of the real runtime.
import type { App } from "electron";
import { raise } from "../api/events.ts";
import type { Context } from "../context.ts";

type Needs = Pick<Context, "app"> & {
  hasWindows(): boolean;
  /** Resolves with false when a window refuses to close. */
  closeWindows(): Promise<boolean>;
  stopBrowsers(): Promise<void>;
  /** Arranges one more start of the app for when this process has ended. */
  relaunch(args: string[], execPath?: string): void;
};

export function createLifecycle(needs: Needs) {
  const { app, hasWindows, closeWindows, stopBrowsers, relaunch } = needs;
  const ready = Promise.withResolvers<void>();
  let isReady = false;
  let isQuitting = false;
  let lastClosed = () => {};

  async function finishQuit() {
    const noneLeft = new Promise<void>((resolve) => {
      lastClosed = resolve;
    });
    const hadWindows = hasWindows();
    if (!(await closeWindows())) {
      isQuitting = false;
      return;
    }
    // Nobody closes a window that the app has made meanwhile, and the quit waits for it without end.
    if (hadWindows) await noneLeft;
    if (raise(app, "will-quit")) {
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
      if (isQuitting) return lastClosed();
      if (app.listenerCount("window-all-closed") === 0) app.quit();
      else raise(app, "window-all-closed");
    },
  };
}
