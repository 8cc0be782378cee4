/*
 * Drives the print agent with real files and fonts but a fake window and session. The agent hands
 * its request handler to the fake session; the fake page then calls that handler for each address
 * it wants, and the PDF is a few fixed bytes. Tests steer the page through `page` and `cleared`,
 * and read the outcome from `steps`, the refusals and what is left in the jobs folder. Several of
 * them depend on when a stop, a swap or a late answer arrives, so the order of their lines
 * matters.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { mkdir, readdir, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { BrowserWindow, Session } from "electron";
import { fakeWindow } from "../windows/testing/fake-windows.ts";
import type { MayRead } from "./copy-document.ts";
import { printFontDirs } from "./fonts.ts";
import type { PrintLimits } from "./limits.ts";
import { createPrintAgent } from "./print-agent.ts";

type Handler = (request: { url: string; method: string }) => Promise<Response>;

/** The page in the window asks for `page.asks`, and notes in `page.got` which were served. */
async function setUp(t: TestContext, files: string[], limits: Partial<PrintLimits> = {}) {
  const folder = await temporaryFolder(t);
  const at = (name: string) => join(folder, "report", name);
  for (const name of ["page.html", ...files]) {
    await mkdir(dirname(at(name)), { recursive: true });
    await writeFile(at(name), name);
  }
  const printRoot = join(folder, "jobs");
  const page = { asks: [] as string[], got: [] as string[], hangs: false };
  // What the session's clearing waits for. A test puts an open promise here to hold the clearing
  // up.
  const cleared = { by: Promise.resolve() };
  const steps: string[] = [];
  const events = new EventEmitter();
  let answer: Handler;

  const partition = Object.assign(new EventEmitter(), {
    setPermissionRequestHandler() {},
    setPermissionCheckHandler() {},
    webRequest: { onBeforeRequest() {} },
    protocol: { handle: (_: string, handler: Handler) => (answer = handler), unhandle() {} },
    clearStorageData: () => cleared.by,
    clearCache() {},
  });
  function createWindow() {
    const window = fakeWindow().on("closed", () => steps.push("destroy"));
    const crashed = Promise.withResolvers<never>();
    Object.assign(window.webContents, {
      async loadURL() {
        events.emit("load");
        // Read in the same turn as the event, so a test woken by "load" can clear `hangs` for the
        // next print without freeing this one.
        if (page.hangs) await crashed.promise;
        for (const path of page.asks) {
          const response = await answer({ url: `brivane-print://doc/${path}`, method: "GET" });
          if (response.ok) page.got.push(path);
        }
      },
      printToPDF: async () => Buffer.from("%PDF-"),
      // The only way out of a hanging load, as with a real renderer that no longer responds.
      forcefullyCrashRenderer() {
        steps.push("crash");
        crashed.reject(new Error("gone"));
      },
    });
    return window as BrowserWindow;
  }

  const agent = createPrintAgent({
    printRoot,
    createWindow,
    partitionNamed: () => partition as unknown as Session,
    fontDirs: () => printFontDirs({ desktopRoot: join(import.meta.dirname, "../..") }),
    limits: { graceMs: 1, ...limits },
  });
  const print = (mayRead: MayRead = async () => true, signal?: AbortSignal) =>
    agent.print(at("page.html"), signal, mayRead);
  // Lists folders as well as files, so one finished print counts as two: its job folder and the
  // PDF.
  const left = () => readdir(printRoot, { recursive: true });
  return { agent, at, cleared, page, steps, events, print, printRoot, left };
}

test("the page gets the fonts and what the agent may read; the rest is listed", async (t) => {
  // The umlaut's name is stored decomposed and asked for composed, so the two spellings must be
  // matched.
  const files = ["a/50%.png", "a/deep/c.png", ".env", "asked.png", "Größe.png".normalize("NFD")];
  const unshown = ["scan.TIF", "earlier print.pdf"];
  // With a depth of 1 the files in "a" are copied, but "a/deep" is a level too far.
  const { page, print, left } = await setUp(t, [...files, ...unshown], { maxDepth: 1 });
  const served = [
    "a/50%.png",
    encodeURIComponent("Größe.png"),
    "_fonts/fonts.css",
    "_fonts/inter/inter-latin-ext-700-italic.woff2",
  ];
  const MISSING = "not found in the document's folder";
  const OUTSIDE = "only the document's own folder can be loaded";
  // The refusals are compared as a list, so these stand in the order in which the page asks.
  const reasons = {
    "a/deep/c.png": MISSING,
    ".env": MISSING,
    "asked.png": MISSING,
    "scan.TIF": "a printed page doesn't show this format; name a JPEG or PNG picture in its place",
    "_fonts/inter/inter-latin-300-normal.woff2": MISSING,
    "a/%2E%2E/page.html": OUTSIDE,
    "a%5Cb.png": OUTSIDE,
    "%E0": "not a valid address",
  };
  page.asks = [...served, ...Object.keys(reasons)];
  const { pdf, refused, copied } = await print(async (path) => !path.endsWith("asked.png"));
  assert.deepEqual(page.got, served);
  assert.deepEqual(
    refused,
    Object.entries(reasons).map(([path, why]) => ({ url: `brivane-print://doc/${path}`, why })),
  );
  // "page.html", "a/50%.png" and "Größe.png". The others are too deep, begin with a dot, were
  // refused by `mayRead` or can't be drawn.
  assert.equal(copied.files, 3);
  assert.deepEqual(await readdir(dirname(pdf)), ["document.pdf"]);
  assert.equal((await left()).length, 2);
});

test("a link put in a file's place after it was judged is not followed", async (t) => {
  // "../secret.png" lands beside the report's folder, outside what is copied.
  const { at, page, print } = await setUp(t, ["logo.png", "../secret.png"]);
  page.asks = ["logo.png"];
  await print(async (path) => {
    if (path !== at("logo.png")) return true;
    await rm(path);
    await symlink(at("../secret.png"), path);
    return true;
  });
  assert.deepEqual(page.got, []);
});

// Each limit is just low enough: there are three files against 2; their contents are their names,
// 9 + 5 + 5 = 19 bytes against 10, which the message shows as 0 MB; and the fake PDF has 5 bytes
// against 4.
for (const [limits, words] of [
  [{ maxFiles: 2 }, /holds more than 2 files/],
  [{ maxBytes: 10 }, /holds more than 400 files or 0 MB/],
  [{ maxPdfBytes: 4 }, /The PDF would be larger/],
] as const) {
  test(`a print past ${Object.keys(limits)} is refused and leaves nothing`, async (t) => {
    const { print, left } = await setUp(t, ["a.png", "b.png"], limits);
    await assert.rejects(print(), words);
    assert.deepEqual(await left(), []);
  });
}

test("a window that hangs loses its renderer before it is destroyed", async (t) => {
  const { page, print, steps } = await setUp(t, [], { loadMs: 1 });
  page.hangs = true;
  await assert.rejects(print(), /did not finish loading/);
  // The hanging load must be broken off before the window is destroyed, so the order is checked
  // too.
  assert.deepEqual(steps, ["crash", "destroy"]);
});

test("the PDF is there while its window is still being closed", async (t) => {
  const { cleared, print, left } = await setUp(t, []);
  const { promise, resolve } = Promise.withResolvers<void>();
  cleared.by = promise;
  await print();
  // The clearing is still open here, so `print` can't have waited for it.
  assert.equal((await left()).length, 2);
  resolve();
  await print();
});

test("Stop during the print leaves no file, and the print that waits behind it works", async (t) => {
  const { page, print, events, left } = await setUp(t, []);
  const stop = new AbortController();
  page.hangs = true;
  // Only the first print has the signal. The second is already waiting when Stop comes, and must
  // not be lost with it.
  const [stopped, next] = [print(undefined, stop.signal), print()];
  await once(events, "load");
  page.hangs = false;
  stop.abort();
  await assert.rejects(stopped, /the member pressed Stop/);
  await next;
  assert.equal((await left()).length, 2);
});

test("Stop or the time limit ends a copy whose drive has stopped answering", async (t) => {
  const { print, left } = await setUp(t, ["a/b.png", "c/d.png"], { copyMs: 1000 });
  const stop = new AbortController();
  // Stops from within the copy, then never settles, so the print can end only by the signal.
  const neverAnswered = () => {
    stop.abort();
    return new Promise<never>(() => {});
  };
  await assert.rejects(print(neverAnswered, stop.signal), /the member pressed Stop/);
  const { promise: answered, resolve: answer } = Promise.withResolvers<boolean>();
  await assert.rejects(
    print(() => answered),
    /could not be read in 1 seconds/,
  );
  // The copy that was given up goes on now, while the next print runs. What it leaves is cleared
  // some time later, hence the repeated check below.
  answer(true);
  await print();
  await t.waitFor(async () => assert.equal((await left()).length, 2));
});

test("at the app's quit every print ends, and its window is closed first", async (t) => {
  const { agent, page, print, events, steps } = await setUp(t, []);
  page.hangs = true;
  const prints = Promise.allSettled([print(), print()]);
  await once(events, "load");
  await agent.end();
  // One crash and one destroy for two prints: the second was still waiting and had no window.
  assert.deepEqual(steps, ["crash", "destroy"]);
  assert.ok((await prints).every(({ status }) => status === "rejected"));
});

test("a sweep takes old job folders, and at the start all of them", async (t) => {
  const { agent, printRoot, left } = await setUp(t, []);
  for (const name of ["old", "new"]) await mkdir(join(printRoot, name), { recursive: true });
  // Dates the folder to 1970, far past the hour of `keepMs`, while "new" is only moments old.
  await utimes(join(printRoot, "old"), 0, 0);
  await agent.sweep();
  assert.deepEqual(await left(), ["new"]);
  await agent.sweep({ all: true });
  assert.deepEqual(await left(), []);
});
