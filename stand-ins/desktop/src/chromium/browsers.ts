// Every Chromium of the app. When one ends unasked, the app can't go on.
import type { Context } from "../context.ts";
import type { LauncherMessage } from "../settings.ts";
import { type Browser, startBrowser } from "./browser.ts";
import type { ChromiumProgram } from "./find.ts";

type Needs = Pick<Context, "settings"> & {
  program: ChromiumProgram;
  switches(): string[];
  tellLauncher(message: LauncherMessage): void;
  onLost(sentence: string): void;
};

export function createBrowsers({ settings, program, switches, tellLauncher, onLost }: Needs) {
  const running = new Set<Browser>();
  // Tells an end that was asked for from a loss; it is never reset.
  let isStopping = false;

  return {
    start(profile: string, isDefault: boolean): Browser {
      const debugging = isDefault && settings.debugging === true;
      // `switches()` is called anew at each start, so a later Chromium gets the switches of that
      // moment.
      const browser = startBrowser({ program, profile, switches: switches(), debugging });
      const { pid } = browser;
      running.add(browser);
      // There is no pid when the program could not be spawned; the launcher then hears nothing,
      // but `onLost` is still called.
      if (pid) tellLauncher({ kind: "chromium", pid, running: true });
      void browser.ended.then((how) => {
        running.delete(browser);
        if (pid) tellLauncher({ kind: "chromium", pid, running: false });
        if (!isStopping) onLost(`Chromium has ended unexpectedly, so the app quits (${how}).`);
      });
      return browser;
    },
    async stopAll() {
      // Must be set before the first stop, or each browser that ends would be reported as lost.
      isStopping = true;
      await Promise.all([...running].map((browser) => browser.stop()));
    },
  };
}
