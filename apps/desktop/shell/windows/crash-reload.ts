// A page that crashed or was killed leaves its window empty. It is loaded again a few times; after
// that a dialog tells the member.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { DialogWords } from "@ombrelay/types/desktop/windows";
import type { MessageBoxOptions } from "electron";

/**
 * Counts reloads, not departures: the fourth departure within the window gets the dialog.
 */
const CRASH_RELOADS = 3;
const CRASH_WINDOW_MINUTES = 5;
const CRASH_WINDOW_MS = CRASH_WINDOW_MINUTES * 60_000;

/**
 * These are positions in the `buttons` list of `tellMember`, so the two must change together.
 */
const RESTART = 0;
const COPY_DETAILS = 1;
const CLOSE = 2;

type Needs = {
  reload(): void;
  showMessageBox(options: MessageBoxOptions): Promise<{ response: number }>;
  words(): DialogWords;
  relaunch(): void;
  writeClipboard(text: string): unknown;
  /** One line on the app and the system, for the details. */
  about(): string;
  now?(): number;
};

/** Returns the handler of one window's `render-process-gone`. It never rejects. */
export function createCrashReload({ now = steadyNow, ...needs }: Needs) {
  // `at` comes from `now` and decides when an entry is too old; `time` is the date and time
  // printed in the details.
  let crashes: { at: number; time: string; reason: string; reloaded: boolean }[] = [];
  let isDialogShowing = false;

  const times = (count: number) => `${count} times in ${CRASH_WINDOW_MINUTES} minutes`;

  // The details are put together once, before the first dialog, so departures that come while it
  // is open are not in the copied text.
  async function tellMember() {
    const words = needs.words();
    const details = [
      needs.about(),
      `The app's page has gone ${times(crashes.length)}:`,
      ...crashes.map(({ time, reason }) => `${time} ${reason}`),
    ].join("\n");
    // Pressing a button closes the box, so after Copy details it is shown again; any other answer
    // ends the loop.
    for (;;) {
      const { response } = await needs.showMessageBox({
        type: "error",
        title: words.crashTitle,
        message: words.crashTitle,
        detail: words.crashMessage,
        buttons: [words.crashRestart, words.crashCopyDetails, words.crashClose],
        defaultId: RESTART,
        cancelId: CLOSE,
        noLink: true,
      });
      if (response === RESTART) needs.relaunch();
      if (response !== COPY_DETAILS) return;
      await needs.writeClipboard(details);
    }
  }

  return async ({ reason }: { reason: string }): Promise<void> => {
    if (reason === "clean-exit") return;
    const at = now();
    crashes = crashes.filter((crash) => at - crash.at < CRASH_WINDOW_MS);
    // Counted before this departure is added. With reloads at minutes 0, 1 and 2, a departure at
    // minute 3 finds three and gets the dialog; at minute 5 the first has dropped out, two are
    // left, and the page is loaded again. Departures that led to no reload don't use up the
    // allowance.
    const reloaded = crashes.filter((crash) => crash.reloaded).length < CRASH_RELOADS;
    crashes.push({ at, time: new Date().toISOString(), reason, reloaded });

    const gone = `[window] the app's page has gone (${reason})`;
    if (reloaded) {
      console.warn(`${gone}; loading it again`);
      return needs.reload();
    }
    console.warn(`${gone} ${times(CRASH_RELOADS)}; it is not loaded again`);
    if (isDialogShowing) return;
    // Set before the first await, so that a departure during the dialog can't open a second one.
    isDialogShowing = true;
    try {
      await tellMember();
    } catch (error) {
      console.warn(`[window] could not say the app's page has gone: ${messageOf(error)}`);
    } finally {
      // Cleared after a failure too; otherwise one failed dialog would keep out all later ones.
      isDialogShowing = false;
    }
  };
}
