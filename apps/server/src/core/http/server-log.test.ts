/*
 * Exercises the logger at two depths. Most tests collect its lines in an array through the
 * injected `write` and compare text, JSON records or exports. The last two start a separate Node
 * process, because buffering until exit and surviving a failing output can only be seen on a real
 * standard output.
 */
import assert from "node:assert/strict";
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, existsSync, openSync } from "node:fs";
import { test } from "node:test";
import { promisify } from "node:util";
import { createTelemetry } from "@ombrelay/telemetry";
import type { ServerConfig } from "../config/server-config.ts";
import { type AnsweredRequest, createServerLogger, logRequest } from "./server-log.ts";

function createFixture(logFormat: string) {
  const config = { logFormat } as ServerConfig;
  const lines: string[] = [];
  return { config, lines, logger: createServerLogger(config, (line) => lines.push(line)) };
}

const answered = (more: Partial<AnsweredRequest> = {}): AnsweredRequest => ({
  method: "get",
  path: "/health",
  status: 200,
  durationMs: 3,
  auth: "none",
  ...more,
});

// The suffix depends on the base URL: without a service name it falls back to `proxy`, and with an
// empty URL the service name is ignored.
for (const { more, line } of [
  { more: {}, line: "GET /health 200 3ms" },
  {
    more: { proxyBaseUrl: "http://127.0.0.1:1", proxyService: "opencode" },
    line: "GET /health 200 3ms (opencode)",
  },
  { more: { proxyBaseUrl: "https://api.example/v1" }, line: "GET /health 200 3ms (proxy)" },
  { more: { proxyBaseUrl: "", proxyService: "opencode" }, line: "GET /health 200 3ms" },
]) {
  test(`people read "${line}"`, () => {
    const { logger, lines } = createFixture("pretty");
    logRequest(logger, answered(more), true);
    assert.deepEqual(lines, [line]);
  });
}

test("a collector reads one record a line, with the trace of the request it belongs to", async () => {
  const { logger, lines } = createFixture("json");
  const telemetry = createTelemetry({ service: "test", version: "1" });
  // Logging inside the callback puts the line within the request's active trace, from which the
  // record takes its `traceId`.
  const answer = await telemetry.request(new Request("http://127.0.0.1/"), () => {
    logRequest(logger, answered({ status: 404, error: "not_found" }), true);
    return new Response();
  });
  // Logged outside a request, so there is no trace to attach. The caller's attributes are spread
  // after the base ones, so this `run.id` replaces the logger's own.
  logger.log("info", "alone", { "run.id": "mine" });
  const [first, second] = lines.map((line) => JSON.parse(line));
  // Thirteen digits of milliseconds with six zeros appended make nanoseconds; the string form
  // avoids a number too large to be exact.
  assert.match(first.timeUnixNano, /^\d{13}000000$/);
  assert.deepEqual(
    [first.severityText, first.severityNumber, first.body],
    ["WARN", 13, "GET /health 404 3ms"],
  );
  assert.equal(first.resource["service.instance.id"], first.attributes["run.id"]);
  assert.deepEqual([first.attributes.status, first.attributes.error], [404, "not_found"]);
  assert.equal(first.traceId, answer.headers.get("x-request-id"));
  assert.deepEqual([second.traceId, second.attributes["run.id"]], [undefined, "mine"]);
});

test("a failed request becomes a record even when request lines are off, and can be found in the desktop's log; others never do", async () => {
  const { config, logger, lines } = createFixture("pretty");
  const records: unknown[] = [];
  const log = (...record: unknown[]) => void records.push(record);
  config.telemetry = { log, recordSpan() {} };
  const noted: unknown[] = [];
  config.noteFailure = (message, facts) => void noted.push(message, facts);
  // Below 500 the function returns before the export, so this call must leave no trace in
  // `records` or `noted`.
  logRequest(logger, answered({ status: 404 }), false);
  const telemetry = createTelemetry({ service: "test", version: "1" });
  const answer = await telemetry.request(new Request("http://127.0.0.1/"), () => {
    logRequest(logger, answered({ status: 500, errorType: "internal_error", route: "/a" }), false);
    return new Response();
  });
  const attributes = {
    method: "GET",
    status: 500,
    durationMs: 3,
    "http.route": "/a",
    "error.type": "internal_error",
  };
  // Telemetry gets the attributes without a reference; only the desktop's note adds the trace id,
  // which equals the answer's `x-request-id`. `lines` stays empty because the last argument turned
  // request lines off.
  assert.deepEqual([records, lines], [[["error", "request failed", attributes]], []]);
  const reference = answer.headers.get("x-request-id");
  assert.deepEqual(noted, ["request failed", { ...attributes, reference }]);
});

test("no line is lost when the process exits right after it", async () => {
  // The line `one` leaves with the first immediate. `two` and `three` are still buffered when
  // `process.exit()` runs, and the immediate queued for them never comes, so only the exit
  // listener can write them.
  const program = `
    import { createServerLogger } from ${JSON.stringify(import.meta.resolve("./server-log.ts"))};
    const logger = createServerLogger({ logFormat: "pretty" });
    logger.log("info", "one");
    setImmediate(() => {
      logger.log("error", "two");
      logger.log("info", "three");
      process.exit();
    });`;
  const { stdout } = await promisify(execFile)(process.execPath, [
    "--input-type=module",
    "--eval",
    program,
  ]);
  assert.equal(stdout, "one\ntwo\nthree\n");
});

// `/dev/full` is a Linux device on which every write fails with ENOSPC; elsewhere the test is
// skipped.
test("a log on a full disk doesn't end the server", {
  skip: !existsSync("/dev/full"),
}, async () => {
  // Each turn fails through both console streams and the logger. Waiting for an immediate lets the
  // buffered line go out and the stream errors surface before the next turn.
  const program = `
    import { createServerLogger } from ${JSON.stringify(import.meta.resolve("./server-log.ts"))};
    const logger = createServerLogger({ logFormat: "pretty" });
    for (let turn = 0; turn < 3; turn += 1) {
      for (const write of [console.error, console.log, (line) => logger.log("info", line)]) write("a line");
      await new Promise(setImmediate);
    }
    process.exit(7);`;
  const full = openSync("/dev/full", "w");
  const args = ["--input-type=module", "--eval", program];
  const server = spawn(process.execPath, args, { stdio: ["ignore", full, full] });
  // The child holds its own copy of the descriptor, so the parent can close this one at once.
  closeSync(full);
  // Code 7 proves that the loop reached its end; an unhandled stream error would have ended the
  // process with another code.
  assert.deepEqual(await once(server, "exit"), [7, null]);
});
