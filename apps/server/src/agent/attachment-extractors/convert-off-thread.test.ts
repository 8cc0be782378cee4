/*
 * Exercises the conversion of stored files, mostly through real worker threads. Fixture files go
 * through the default worker, while inline scripts take its place to hang or to use up the heap.
 * Where a test must see the worker end, it listens for the exit before the conversion starts. The
 * size and kind checks run on the test's own thread, and the last test looks at worker addresses
 * alone.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { readFile, truncate, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import type { Worker } from "node:worker_threads";
import { workerUrl } from "@ombrelay/foundation/process/worker-url";
import { convertInboxFile } from "./convert-inbox-file.ts";
import { convertOffThread, LIMIT_MS } from "./convert-off-thread.ts";
import { textCopyPathFor } from "./copies/places.ts";
import { attachmentsFolder, fixture, fixturePath } from "./testing/documents.ts";

// A conversion does not keep its process alive, as the server's listener would.
const alive = setInterval(() => {}, 60_000);
// A ticking interval would otherwise keep the test process from ending.
after(() => clearInterval(alive));

/**
 * Encoded, because a bare # or % in the code would be read as part of the URL's own syntax.
 */
const script = (code: string) => new URL(`data:text/javascript,${encodeURIComponent(code)}`);
const ANY_JOB = { original: "", name: "", mime: "", directory: "" };

/**
 * Call it before the conversion starts, or the event for the new worker may be missed. The outer
 * promise takes on the inner one, so it settles at the exit and not at the start.
 */
const nextWorkerExit = () =>
  new Promise((resolve) =>
    process.once("worker", (worker: Worker) => resolve(once(worker, "exit"))),
  );

test("a PDF is converted on a worker, known by its type whatever its name", async (t) => {
  const directory = await attachmentsFolder(t);
  const original = fixturePath("lease.pdf");
  // The MIME type wins over the .eml ending, so the kind is pdf.
  const job = { original, name: "mail.eml", mime: "application/pdf", directory };
  assert.deepEqual(await convertOffThread(job, { waitMs: LIMIT_MS }), {
    status: "ready",
    kind: "pdf",
    path: textCopyPathFor(directory, fixture("lease.pdf")),
    pages: 2,
    estimated: false,
  });
});

test("a conversion that outlasts the wait still leaves its copy", async (t) => {
  const directory = await attachmentsFolder(t);
  const exited = nextWorkerExit();
  const job = { original: fixturePath("lease.docx"), name: "LEASE.DOCX", mime: "", directory };
  // With no wait the caller gets null at once, but that timer doesn't end the worker, which writes
  // the copy before it replies.
  assert.equal(await convertOffThread(job, { waitMs: 0 }), null);
  await exited;
  assert.ok(existsSync(textCopyPathFor(directory, fixture("lease.docx"))));
});

test("a worker that never finishes is ended at the limit", async () => {
  const exited = nextWorkerExit();
  // The limit of 50 ms comes long before the wait ends, so the null stems from the limit, which
  // also terminates the loop.
  const options = { waitMs: LIMIT_MS, limitMs: 50, workerFile: script("for (;;);") };
  assert.equal(await convertOffThread(ANY_JOB, options), null);
  await exited;
});

test("a worker that runs out of memory costs only its conversion", async (t) => {
  const logged = t.mock.method(console, "error", () => {});
  // Each object holds the one before it, so the garbage collector can free none of them.
  const workerFile = script("for (let chain; ; ) globalThis.kept = chain = { chain };");
  assert.equal(await convertOffThread(ANY_JOB, { waitMs: LIMIT_MS, heapMb: 32, workerFile }), null);
  assert.equal(logged.mock.calls[0]?.arguments[1].code, "ERR_WORKER_OUT_OF_MEMORY");
});

test("a mail of millions of escapes is converted within a small heap", async (t) => {
  const directory = await attachmentsFolder(t);
  const original = join(dirname(directory), "mail");
  const headers = "Subject: s\nContent-Transfer-Encoding: quoted-printable";
  await writeFile(original, `${headers}\n\n${"=41".repeat(2_000_000)}`);
  const job = { original, name: "a.eml", mime: "", directory };
  const converted = await convertOffThread(job, { waitMs: LIMIT_MS, heapMb: 96 });
  assert.ok(converted?.status === "ready");
  // Two million escapes decode to as many letters, of which 1,000,000 stay. Wrapped at 1,000, they
  // fill their last line exactly.
  const ending = `\n${"A".repeat(1000)}\n(The body was cut at 1,000,000 characters.)\n`;
  assert.ok((await readFile(converted.path, "utf8")).endsWith(ending));
});

test("a stored file that is too large, gone or of no kind is not converted", async (t) => {
  const directory = await attachmentsFolder(t);
  const large = join(dirname(directory), "large");
  await writeFile(large, "");
  // Grows the empty file to 13 MB without writing any data. As a .txt it still gives null, since
  // the kind is settled before the size.
  await truncate(large, 13 * 1024 * 1024);
  const convert = (original: string, name: string) =>
    convertInboxFile({ original, name, mime: "text/plain", directory });
  const status = "unreadable";
  assert.deepEqual(
    [
      await convert(large, "a.pptx"),
      await convert(directory, "a.pdf"),
      await convert(large, "a.txt"),
    ],
    [
      { status, kind: "pptx", code: "too_large", reason: "too large to convert" },
      { status, kind: "pdf", code: "damaged", reason: "damaged" },
      null,
    ],
  );
});

test("a worker of the packaged app is taken from beside its archive", () => {
  // Only the first app.asar folder is swapped, and one that is already unpacked stays as it is.
  for (const [base, expected] of [
    ["/src/a.ts", "/src/a-worker.ts"],
    ["/app.asar/dist/app.asar/a.js", "/app.asar.unpacked/dist/app.asar/a-worker.mjs"],
    ["/app.asar.unpacked/app.asar/a.mjs", "/app.asar.unpacked/app.asar/a-worker.mjs"],
  ]) {
    assert.equal(workerUrl(`file://${base}`, "a-worker").pathname, expected);
  }
});
