/*
 * Drives the telemetry from its creation to what a fake receiver gets. One install owns a folder
 * with the level file and the run marker, and can be started several times, so a test can look at
 * what one run leaves for the next. Most checks compare the spans that arrive after a flush,
 * written as name and error type; the others look at the log lines, the posted bodies and the
 * files.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { TelemetryLevel } from "@ombrelay/telemetry";
import { attributesOf, createReceiver } from "@ombrelay/telemetry/testing/receiver";
import { createDesktopTelemetry, type DesktopTelemetryOptions } from "./desktop-telemetry.ts";
import { installIdForTelemetry, resolveInstallTelemetryId } from "./install-id.ts";
import { moveRecords, startupRecord } from "./outcome-records.ts";

/**
 * Every start from one install shares these two files but gets its own receiver, server level and
 * log. What a second start knows of the first can therefore only come from the files.
 */
function createInstall(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), "telemetry-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const files = {
    telemetryLevelFile: join(folder, "level"),
    runMarkerFile: join(folder, "marker"),
  };

  /** One run of the app. */
  async function start(options: Partial<DesktopTelemetryOptions> = {}) {
    const { fetch, posts, spans } = createReceiver();
    // While this is null the server has no level, and the kept one applies. `readLevel` looks here
    // at each call, so a test changes the level by assigning it.
    const server = { level: null as TelemetryLevel | null };
    const lines: string[] = [];
    const telemetry = await createDesktopTelemetry({
      version: "1.2.3",
      platform: "linux",
      files,
      target: { tesselApiUrl: "https://tessel.example", environment: "staging" },
      loadTelemetry: () => import("@ombrelay/telemetry"),
      readLevel: () => server.level,
      getAccessToken: async () => "token",
      getOrganisation: async () => "org-1",
      fetchImpl: fetch,
      logFile: { write: (level, text) => lines.push(`${level} ${text}`) },
      folders: [import.meta.dirname],
      ...options,
    });
    // Flushes first, since records may still be queued. A span without an error type is shown as
    // "ok".
    async function sent() {
      await telemetry.flush();
      return spans().map((span) => `${span.name} ${attributesOf(span)["error.type"] ?? "ok"}`);
    }
    return { telemetry, server, lines, posts, spans, sent, app: new EventEmitter() };
  }
  return { files, start };
}

// The first send loads a large library, which a loaded machine may not do within a flush's limit.
await import("@ombrelay/telemetry/otlp");

test("without its package the telemetry is silent, and the app goes on", async (t) => {
  const { telemetry, lines } = await createInstall(t).start({
    loadTelemetry: () => Promise.reject("gone"),
  });
  assert.deepEqual(lines, ["WARN telemetry is off: its bundle could not be loaded: gone"]);
  assert.deepEqual([telemetry.level(), telemetry.startCall("GET").headers], ["off", {}]);
});

test("the server's level is taken, and holds at the next start until the server answers", async (t) => {
  const { start } = createInstall(t);
  const first = await start();
  // With neither a file nor a server level, the level for new installs applies.
  assert.equal(first.telemetry.level(), "errors");
  first.telemetry.startCall("GET").end(503);
  first.server.level = "off";
  // Asking for the level is what notices the fall: it writes "off" to the file and drops the
  // queued 503.
  assert.equal(first.telemetry.level(), "off");
  // A `readLevel` that throws must not stop the start; the level then comes from the file, which
  // says "off".
  const second = await start({ readLevel: () => assert.fail("no runtime manager yet") });
  second.telemetry.captureError("main.uncaught_exception", new Error());
  assert.deepEqual(await second.sent(), []);
  first.server.level = "errors";
  assert.deepEqual(await first.sent(), [], "what was queued at the fall stays dropped");
});

test("the move can only lower the level, also for a record that is on its way", async (t) => {
  const { start, files } = createInstall(t);
  const { telemetry, sent } = await start();
  // "performance" lies above "errors", so this changes nothing.
  telemetry.lowerTo("performance");
  assert.equal(telemetry.level(), "errors");
  telemetry.captureError("main.uncaught_exception", new Error());
  // `captureError` has already begun to send, but the level falls in the same turn, before
  // anything has reached the receiver. The record must still be held back.
  telemetry.lowerTo("off");
  assert.deepEqual([readFileSync(files.telemetryLevelFile, "utf8"), await sent()], ["off\n", []]);
});

test("a call to the cloud fails only without a response or with 500 and above", async (t) => {
  const { telemetry, server, sent, spans } = await createInstall(t).start();
  // The 404 counts as a success, and successes are not sent at "errors".
  server.level = "performance";
  const traces = [404, 503, undefined].map((status) => {
    const call = telemetry.startCall("GET");
    call.end(status);
    // Only the first `end` may count; otherwise the 404 would turn into a failure here.
    call.end(500);
    return call.headers["traceparent"];
  });
  assert.deepEqual(
    await sent(),
    ["ok", "503", "request_failed"].map((word) => `tessel-api request ${word}`),
  );
  // Each header must carry the ids of the span that was sent for its call, or the cloud's side
  // could not be joined to it. The parts are version, trace, span and the sampled flag.
  assert.deepEqual(
    traces,
    spans().map(({ traceId, spanId }) => `00-${traceId}-${spanId}-01`),
  );
});

test("crashes are recorded without their messages and folders, which only the log gets", async (t) => {
  const { telemetry, app, sent, posts, lines } = await createInstall(t).start();
  // An emitter takes the place of the real process, so no real crash handling is touched.
  const process = new EventEmitter();
  telemetry.watch({ process, app });
  process.emit(
    "uncaughtExceptionMonitor",
    new TypeError("private\n    at private (private.js:1:1)"),
  );
  process.emit("unhandledRejection", "private");
  app.emit("render-process-gone", {}, {}, { reason: "crashed", exitCode: 1 });
  // Neither text is an expected word, so both arrive as "unknown".
  app.emit(
    "child-process-gone",
    {},
    { type: "private type", reason: "private reason", exitCode: 1 },
  );
  assert.deepEqual(await sent(), [
    "main.uncaught_exception TypeError",
    "main.unhandled_rejection NonError",
    "renderer.process_gone crashed",
    "child_process.gone.unknown unknown",
  ]);
  assert.match(JSON.stringify(posts), /~.desktop-telemetry\.test\.ts/);
  assert.doesNotMatch(JSON.stringify(posts), /private/);
  assert.match(lines.join("\n"), /^ERROR main\.uncaught_exception TypeError: private$/m);
});

test("only a run that ended without a quit is reported at the next start", async (t) => {
  const { start, files } = createInstall(t);
  // "crash" is an event that stands for no quit at all: the run simply stops without being marked
  // as ended.
  async function run(end: "before-quit" | "will-quit" | "runEnded" | "crash") {
    const { telemetry, app, sent, spans } = await start();
    telemetry.trackRun({ app, isQuitting: () => true });
    if (end === "runEnded") telemetry.runEnded();
    else app.emit(end);
    return (await sent()).map(
      (line, at) => `${line} ${attributesOf(spans()[at]!)["brivane.run.version"]}`,
    );
  }
  // Each run reports on the one before it, so the crash must come last: it leaves its marker for
  // the starts below.
  for (const end of ["before-quit", "will-quit", "runEnded", "crash"] as const)
    assert.deepEqual(await run(end), []);
  // This start never called `trackRun`, so its `runEnded` must leave the crashed run's marker
  // alone.
  (await start()).telemetry.runEnded(); // a start that tracks no run
  assert.ok(existsSync(files.runMarkerFile));
  assert.deepEqual(await run("crash"), ["brivane.desktop.unclean_exit unclean_exit 1.2.3"]);
  // A marker without a readable version still proves an unclean end; the record just lacks the
  // version.
  writeFileSync(files.runMarkerFile, "4711\n");
  assert.deepEqual(await run("crash"), ["brivane.desktop.unclean_exit unclean_exit undefined"]);
});

test('at "errors" only the start-ups and moves that went wrong are sent', async (t) => {
  const { telemetry, sent } = await createInstall(t).start();
  const startedAt = Date.now();
  const records = [
    startupRecord({ ok: true }, { startedAt, trigger: "start" }),
    startupRecord({ ok: false, kind: "engine_timeout" }, { startedAt, trigger: "retry" }),
    ...moveRecords({ startedAt, steps: { projects: "done" } }),
    ...moveRecords({
      startedAt,
      steps: { projects: "done", chats: "partly done", skills: "failed" },
    }),
    ...moveRecords({ startedAt, steps: { projects: "done" }, stopped: true }),
  ];
  for (const record of records) telemetry.recordOutcome(record);
  // The good start-up and the finished move are missing. The mixed move gives one record for
  // itself and one for each step that wasn't done, and the stopped move counts as failed although
  // its step was done.
  assert.deepEqual(await sent(), [
    "brivane.desktop.startup engine_timeout",
    "brivane.desktop.move failed",
    "brivane.desktop.move.step.partly_done chats",
    "brivane.desktop.move.step.failed skills",
    "brivane.desktop.move stopped",
  ]);
});

test("an install id is a hash, and a store that fails gives none", async () => {
  assert.match(installIdForTelemetry("raw-id") ?? "", /^[\da-f]{64}$/);
  assert.equal(installIdForTelemetry(""), undefined);
  const lines: string[] = [];
  const store = {
    get: () => Promise.reject(Object.assign(new Error("/private"), { code: "EACCES" })),
  };
  assert.equal(
    await resolveInstallTelemetryId(store, { write: (_, text) => lines.push(text) }),
    undefined,
  );
  // The pattern ends at the code, so the error's message, which could hold a path, is not in the
  // log line.
  assert.match(lines.join(), /could not be read or saved \(EACCES\)$/);
});
