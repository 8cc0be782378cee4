// The real views around partitions and pages that only record what is done to them.
import { EventEmitter } from "node:events";
import type { BrowserWindow, Session, WebContentsView } from "electron";
import { fakeHost, fakeView } from "../../windows/testing/fake-views.ts";
import { createPublishedArtifactViews } from "../views.ts";

export const CONSOLE = "https://console.test";

type HeadersListener = (details: { statusCode: number; url: string }, goOn: () => void) => void;

/** Two app windows: "app:1", which was used last, and "app:2", which is zoomed to 125 %. */
export function fakeArtifactViews() {
  const windows = [fakeHost(), fakeHost(1.25)] as const;
  // Raising `sleptMs` alone ages the console session while `now` stands still, as after a sleep.
  const clock = { now: 0, sleptMs: 0 };
  /** Everything that left the module, in order. */
  const log: string[] = [];
  // The payloads without their channel names, so a returned keyboard shows up as a bare `{ id }`.
  const pushes: unknown[] = [];
  const made: ReturnType<typeof viewInProcess>[] = [];
  /** What the console answers to the next redeems; after these, 200. */
  const redeems: (number | Error | Promise<number>)[] = [];
  let onHeaders: HeadersListener | undefined;
  let codes = 0;

  // One partition serves all ids, and `onHeaders` keeps the listener registered last. With several
  // artifacts open, `refuse` therefore reaches the one whose partition was set up last.
  const partition = Object.assign(new EventEmitter(), {
    setPermissionRequestHandler() {},
    setPermissionCheckHandler() {},
    setDevicePermissionHandler() {},
    webRequest: {
      onHeadersReceived: (listener: HeadersListener) => (onHeaders = listener),
      onBeforeRequest() {},
    },
    async fetch(_url: string, { body }: RequestInit) {
      // Logged before the answer is awaited, so a redeem that is still pending already counts.
      log.push(`redeem ${body}`);
      // An `Error` is queued as a plain value and thrown here, which spares the tests a rejected
      // promise that nobody handles yet.
      const status = await (redeems.shift() ?? 200);
      if (status instanceof Error) throw status;
      return { status };
    },
    clearStorageData: async () => void log.push("clear"),
    clearCache: async () => {},
  });

  function viewInProcess(osProcessId: number) {
    const view = fakeView();
    Object.assign(view.webContents, {
      mainFrame: { framesInSubtree: [{ osProcessId }] },
      setWebRTCIPHandlingPolicy() {},
      forcefullyCrashRenderer: () => log.push(`crash ${osProcessId}`),
    });
    return view;
  }

  const views = createPublishedArtifactViews({
    platform: "linux",
    partitionNamed: () => partition as unknown as Session,
    // `push` returns the new length, so the first view gets process 1 and is read back from index
    // 0.
    createView: () =>
      made[made.push(viewInProcess(made.length + 1)) - 1] as unknown as WebContentsView,
    // Views are never taken out of `made`, so a process stays listed after its page has closed and
    // `killProcess` can be seen to reach it.
    listProcesses: () => made.map((_, at) => ({ pid: at + 1, type: "Tab" })),
    killProcess: (pid) => log.push(`kill ${pid}`),
    windowNamed: (name = "app:1") => ({ "app:1": windows[0], "app:2": windows[1] })[name],
    hostWindows: (): BrowserWindow[] => [...windows],
    attachEditMenu() {},
    getConsoleOrigin: () => CONSOLE,
    mintConsoleEntry: async () => ({ origin: CONSOLE, code: String(++codes) }),
    openExternal: (url) => log.push(`external ${url}`),
    sendToAppWindows: (...[, payload]) => void pushes.push(payload),
    sendToMainWindow() {},
    now: () => clock.now,
    nowWithSleep: () => clock.now + clock.sleptMs,
    // Resolves at once, so a retry costs the tests no time.
    wait: async (ms) => log.push(`wait ${ms}`),
  });

  return {
    ...{ views, windows, clock, log, pushes, made, redeems },
    // Needs an earlier open, since the listener is registered when the partition is first set up.
    refuse: (path: string) => onHeaders!({ statusCode: 401, url: CONSOLE + path }, () => {}),
    async opened(id: string) {
      await views.open({ id });
      // Emptied in place, because the tests hold this same array. `pushes` is left as it is.
      log.length = 0;
      return made.at(-1)!;
    },
  };
}
