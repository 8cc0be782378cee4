// Holds a quit back until the app has shut down its server and engine, but not for ever.
import {
  hasResetSwitch,
  relaunchOptions,
  resetRelaunchOptions,
} from "@ombrelay/foundation/process/relaunch-options";
import type { App } from "electron";

/** A shutdown that is queued behind a waiting engine start could otherwise take half an hour. */
const QUIT_LIMIT_MS = 10_000;

type Needs = {
  app: Pick<App, "quit" | "exit" | "relaunch"> & {
    on(event: "before-quit", listener: (event: { preventDefault(): void }) => void): unknown;
  };
  /** Asks the member where a quit would lose something of theirs. True at once where it wouldn't. */
  mayQuit(): true | Promise<boolean>;
  shutDown(): Promise<unknown>;
  /** True after an update's install has run the shutdown. */
  shutDownAlready(): boolean;
  showShutdown(): void;
  /** What must happen, synchronously, when the app ends without its shutdown. */
  endNow(): void;
};

export type QuitHold = ReturnType<typeof holdQuit>;

export function holdQuit(needs: Needs) {
  const { app, mayQuit, shutDown, shutDownAlready, showShutdown, endNow } = needs;
  let quitting = false;
  let holding = false;
  let done = false;
  let relaunching: "app" | "reset" | null = null;

  // Each relaunch starts one more app after the quit, so all of them are noted, whoever asks.
  const relaunch = app.relaunch.bind(app);
  app.relaunch = (options) => {
    const resets = relaunching === "reset" || hasResetSwitch(options?.args ?? []);
    relaunching = resets ? "reset" : "app";
    relaunch(options);
  };

  function endAtLimit() {
    console.warn(
      `[quit] the shutdown has not finished after ${QUIT_LIMIT_MS} ms; the app ends now`,
    );
    try {
      endNow();
    } finally {
      app.exit(0);
    }
  }

  async function shutDownAndQuit() {
    const limit = setTimeout(endAtLimit, QUIT_LIMIT_MS);
    try {
      showShutdown();
      await shutDown();
    } catch (error) {
      console.warn("[quit] the shutdown failed:", error);
    }
    clearTimeout(limit);
    done = true;
    // Not from within the refused quit's own event, where the runtime would drop the request.
    setImmediate(() => app.quit());
  }

  function hold() {
    if (holding) return;
    quitting = true;
    holding = true;
    void shutDownAndQuit();
  }

  app.on("before-quit", (event) => {
    if (done || shutDownAlready()) {
      quitting = true;
      return;
    }
    event.preventDefault();
    // A relaunch is already arranged for whenever the app ends, so it is too late for a no.
    const answer = holding || relaunching !== null || mayQuit();
    if (answer === true) hold();
    else void answer.then((agreed) => agreed && hold());
  });

  return {
    quitting: () => quitting,
    /** For a start during the quit, whose window would close with the app: start again afterwards. */
    reopen(commandLine: readonly string[] = []) {
      if (!holding || relaunching === "reset") return;
      if (hasResetSwitch(commandLine)) app.relaunch(resetRelaunchOptions());
      else if (!relaunching) app.relaunch(relaunchOptions());
    },
  };
}
