// Prints HTML files to PDF for the agent, one at a time. Each print has a job folder, which holds the
// copy of the document's folder meanwhile and only the PDF afterwards; the PDF tool removes it.
import { randomUUID } from "node:crypto";
import { readdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { type Copied, copyDocument, type Document, type MayRead } from "./copy-document.ts";
import { type FontDirs, printFontsCss } from "./fonts.ts";
import { PRINT_LIMITS, type PrintLimits } from "./limits.ts";
import { createDocumentHandler } from "./print-scheme.ts";
import { type PrintRuntime, printInWindow } from "./print-window.ts";
import { createRefusedAddresses, PrintRefusal, SENTENCES } from "./refusals.ts";

type Needs = PrintRuntime & {
  /** In the app's data folder, where the agent's tools can't write. */
  printRoot: string;
  fontDirs(): FontDirs;
  limits?: Partial<PrintLimits>;
};

export function createPrintAgent({ printRoot, ...needs }: Needs) {
  const limits = { ...PRINT_LIMITS, ...needs.limits };
  const queue = createJobQueue();
  /** Closing a window can take as long as its print, so only the next print waits for that. */
  let closing: Promise<void> | undefined;
  let ending = new AbortController();
  let fonts: { fontDirs: FontDirs; fontSheet: string } | undefined;

  async function sweep(all: boolean) {
    for (const name of await readdir(printRoot).catch(() => [])) {
      const found = await entryAt(join(printRoot, name));
      const isOld = found && Date.now() - found.mtimeMs > limits.keepMs;
      if (all || isOld) await removeOrLeave(join(printRoot, name));
    }
  }

  async function readFonts() {
    const fontDirs = needs.fontDirs();
    return { fontDirs, fontSheet: await printFontsCss(fontDirs) };
  }

  async function printOne(document: Document, signal: AbortSignal) {
    signal.throwIfAborted();
    await closing;
    await sweep(false);
    const id = randomUUID();
    const folder = join(printRoot, id);
    const [docDir, pdf] = [join(folder, "doc"), join(folder, "document.pdf")];
    const opened = new AsyncDisposableStack();
    let leftover = folder;
    try {
      // The document's drive may have stopped answering.
      const copying = copyDocument(document, docDir, limits);
      const onTimeout = () => {
        throw new PrintRefusal(SENTENCES.slowCopy(limits));
      };
      const copied = await firstOf<Copied, never>(copying, {
        signal,
        ms: limits.copyMs,
        onTimeout,
      }).catch((error) => {
        // A slow drive's copy goes on, and makes its folder anew.
        void Promise.allSettled([copying]).then(() => removeOrLeave(folder));
        throw error;
      });
      fonts ??= await readFonts();
      const refused = createRefusedAddresses();
      const answer = createDocumentHandler({ ...fonts, docDir, refused });
      const name = basename(document.html);
      const job = { id, name, answer, refused, limits, signal, opened };
      const bytes = await printInWindow(needs, job);
      if (bytes.length > limits.maxPdfBytes) throw new PrintRefusal(SENTENCES.largePdf(limits));
      await writeFile(pdf, bytes);
      // After a Stop nobody would come for the PDF.
      signal.throwIfAborted();
      leftover = docDir;
      return { pdf, refused: refused.list(), copied };
    } finally {
      closing = opened.disposeAsync();
      // A page that failed may still be loading its files.
      if (leftover === folder) await closing;
      await removeOrLeave(leftover);
    }
  }

  return {
    /** Removes old job folders, or all of them. It waits its turn, so it never takes a running print's. */
    sweep: ({ all = false } = {}) => queue.run(() => sweep(all)),

    /** Throws a `PrintRefusal`, or a file system error as it came. */
    async print(html: string, stop: AbortSignal | undefined, asked: MayRead, beside?: string) {
      const signal = AbortSignal.any([ending.signal, ...(stop ? [stop] : [])]);
      // After a Stop no more files are copied.
      const mayRead: MayRead = async (path) => !signal.aborted && (await asked(path));
      try {
        return await queue.run(() => printOne({ html, mayRead, beside }, signal));
      } catch (error) {
        throw signal.aborted ? new PrintRefusal(SENTENCES.stopped) : error;
      }
    },

    /** Stops every print, and resolves once no window is left: the app would crash at its quit. */
    async end() {
      ending.abort();
      ending = new AbortController();
      await queue.run(() => closing);
    },
  };
}

/** Windows can hold the files of a closed window for a moment. */
async function removeOrLeave(folder: string) {
  await removeRetrying(folder).catch((error: unknown) => {
    const reason = errorCodeOf(error) ?? messageOf(error);
    console.warn(`print: could not remove ${folder} (${reason}); a later sweep removes it`);
  });
}
