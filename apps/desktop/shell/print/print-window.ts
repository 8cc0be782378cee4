// Prints one document in a hidden window and a partition made for it: no scripts, no network, no
// navigation, nothing kept.
import { setTimeout as wait } from "node:timers/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Session,
  WebContents,
} from "electron";
import type { PrintLimits } from "./limits.ts";
import { DOC_ORIGIN, PRINT_SCHEME } from "./print-scheme.ts";
import { blockedAddressIn, PrintRefusal, type RefusedAddresses, SENTENCES } from "./refusals.ts";

/** After the load, for a refresh or a frame to try to leave. */
const SETTLE_MS = 100;

const PDF_OPTIONS = {
  pageSize: "A4",
  printBackground: true,
  preferCSSPageSize: true,
  generateTaggedPDF: true,
  generateDocumentOutline: true,
} as const;

const LOCKED_DOWN = {
  javascript: false,
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  webSecurity: true,
  webviewTag: false,
  plugins: false,
  spellcheck: false,
  navigateOnDragDrop: false,
  backgroundThrottling: false,
};

export type PrintRuntime = {
  createWindow(options: BrowserWindowConstructorOptions): BrowserWindow;
  partitionNamed(name: string): Session;
};

type Job = {
  id: string;
  /** The page's file name in the copy. */
  name: string;
  answer(request: Request): Promise<Response>;
  refused: RefusedAddresses;
  limits: PrintLimits;
  signal: AbortSignal;
  /** Is given what closes the window and clears its partition. */
  opened: AsyncDisposableStack;
};

export async function printInWindow(runtime: PrintRuntime, job: Job): Promise<Buffer> {
  const { refused, limits, opened } = job;
  const partition = `${PRINT_SCHEME}-${job.id}`;
  opened.defer(restrictPartition(runtime.partitionNamed(partition), job));
  const webPreferences = { ...LOCKED_DOWN, partition };
  const window = runtime.createWindow({ show: false, width: 794, height: 1123, webPreferences });
  const steps = createSteps(job.signal);
  opened.defer(() => closeWindow(window, steps, limits).catch(logCleanupFailure));
  const page = window.webContents;
  keepOnDocument(page, refused);

  const load = () =>
    page.loadURL(`${DOC_ORIGIN}/${encodeURIComponent(job.name)}`).catch((error: unknown) => {
      const reason = messageOf(error).replace(/^Error invoking remote method '[^']*': /, "");
      // A navigation that was refused aborts the load. What has loaded is printed.
      if (reason.includes("ERR_ABORTED") && refused.list().length > 0) return;
      throw new PrintRefusal(SENTENCES.notLoaded(reason), { cause: error });
    });
  await steps.run(load, limits.loadMs, SENTENCES.slowLoad(limits));
  await wait(SETTLE_MS);
  const print = () => page.printToPDF(PDF_OPTIONS);
  return await steps.run(print, limits.printMs, SENTENCES.slowPrint(limits));
}

/** Returns a function that removes the handlers and clears the partition. */
function restrictPartition(partition: Session, { answer, refused }: Job) {
  partition.setPermissionRequestHandler((_page, _permission, decide) => decide(false));
  partition.setPermissionCheckHandler(() => false);
  partition.on("will-download", (event) => event.preventDefault());
  partition.webRequest.onBeforeRequest(({ url }, decide) => {
    const cancel = !url.startsWith(`${DOC_ORIGIN}/`) && !url.startsWith("data:");
    if (cancel) refused.add(url, "outside");
    decide({ cancel });
  });
  partition.protocol.handle(PRINT_SCHEME, answer);

  async function clear() {
    partition.webRequest.onBeforeRequest(null);
    partition.protocol.unhandle(PRINT_SCHEME);
    await Promise.all([partition.clearStorageData(), partition.clearCache()]);
  }
  return () => clear().catch(logCleanupFailure);
}

type Navigation = { url: string; isMainFrame: boolean; frame: { url: string } | null };

/** A frame's first load is part of the document, when it comes from the copy or is written inline. */
function fillsFrame({ url, isMainFrame, frame }: Navigation): boolean {
  const isEmpty = !isMainFrame && ["", "about:blank"].includes(frame?.url ?? "");
  return isEmpty && (url.startsWith(`${DOC_ORIGIN}/`) || url.startsWith("about:"));
}

function keepOnDocument(page: WebContents, refused: RefusedAddresses) {
  function refuseNavigation(event: { url: string; preventDefault(): void }) {
    event.preventDefault();
    refused.add(event.url, "navigation");
  }
  page.on("will-frame-navigate", (event) => fillsFrame(event) || refuseNavigation(event));
  page.on("will-redirect", refuseNavigation);
  page.setWindowOpenHandler(({ url }) => {
    refused.add(url, "newWindow");
    return { action: "deny" };
  });
  page.on("console-message", ({ message }) => {
    const address = blockedAddressIn(message);
    if (address) refused.add(address, "policy");
  });
}

/** Runs the load and the print under their time limits and the member's Stop. */
function createSteps(signal: AbortSignal) {
  let settled: Promise<unknown> = Promise.resolve();
  return {
    async run<Result>(start: () => Promise<Result>, ms: number, tooSlow: string): Promise<Result> {
      signal.throwIfAborted();
      const work = start();
      settled = Promise.allSettled([work]);
      const onTimeout = () => Promise.reject<Result>(new PrintRefusal(tooSlow));
      return await firstOf(work, { ms, signal, onTimeout });
    },
    /** Whether the last step's work, which goes on after a Stop or a time limit, ends within `ms`. */
    settleWithin: async (ms: number) =>
      (await firstOf(
        settled.then(() => true),
        { ms },
      )) === true,
  };
}

/** Destroying a window while it loads or prints ends the whole app. */
async function closeWindow(
  window: BrowserWindow,
  steps: ReturnType<typeof createSteps>,
  { graceMs }: PrintLimits,
) {
  if (!(await steps.settleWithin(graceMs)) && !window.isDestroyed()) {
    window.webContents.forcefullyCrashRenderer();
    await steps.settleWithin(graceMs);
  }
  if (!window.isDestroyed()) window.destroy();
}

const logCleanupFailure = (error: unknown) =>
  console.warn(`print: could not tidy up (${messageOf(error)})`);
