/*
 * Checks which spans and logs get past the level gates, mostly through a whole telemetry service
 * whose transport is a receiver in memory. The gates act twice, when a record is queued and when a
 * batch is exported, and the tests cover both. The last test drives the trail of held spans
 * directly, to reach its limit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { errorTrail } from "./gates.ts";
import { isTelemetryLevel, lowerLevel, type TelemetryLevel } from "./levels.ts";
import { createTelemetry } from "./service.ts";
import { createTracer, markFailed, type Span } from "./spans.ts";
import { createReceiver } from "./testing/receiver.ts";

test("levels are three words in order", () => {
  // The lower level is once the second argument and once the first, so the order of arguments must
  // not matter.
  assert.equal(lowerLevel("performance", "off"), "off");
  assert.equal(lowerLevel("errors", "performance"), "errors");
  assert.deepEqual(["off", "Errors", null].map(isTelemetryLevel), [true, false, false]);
});

/**
 * What is exported of two logs and of a request's spans, one of which may fail after its parent
 * ended.
 */
async function sentAt(level: TelemetryLevel, method: string, isChildFailing: boolean) {
  const receiver = createReceiver();
  const telemetry = createTelemetry({
    service: "test",
    version: "1",
    level: () => level,
    export: { environment: "prod", transport: receiver.transport },
  });
  const request = new Request("http://127.0.0.1/", { method });
  await telemetry.request(request, () => {
    // Ends well and has no descendants, so at "errors" it stays held and is never sent, even when
    // the other child fails.
    telemetry.startSpan("sibling").end();
    const parent = telemetry.startSpan("ended before its child");
    const child = parent.run(() => telemetry.startSpan("child"));
    parent.end();
    // The parent has already ended and is held by now. A failure here sends the child, then the
    // parent, and marks the request's span as wanted, so that it follows when it ends.
    child.end(isChildFailing ? "boom" : undefined);
    return new Response();
  });
  telemetry.log("info", "info");
  telemetry.log("warn", "warn");
  await telemetry.shutdown();
  // Spans are listed before logs, whatever order they arrived in.
  return [
    ...receiver.spans().map(({ name }) => name),
    ...receiver.logs().map((r) => r.severityText),
  ];
}

for (const { level, method = "GET", fails = true, sent } of [
  { level: "off", sent: [] },
  { level: "errors", fails: false, sent: ["warn"] },
  { level: "errors", sent: ["child", "ended before its child", "GET", "warn"] },
  {
    level: "performance",
    fails: false,
    sent: ["sibling", "ended before its child", "child", "info", "warn"],
  },
  {
    level: "performance",
    method: "POST",
    fails: false,
    sent: ["sibling", "ended before its child", "child", "POST", "info", "warn"],
  },
] as const) {
  test(`at "${level}" a ${method} ${fails ? "with a failure below it" : "without a failure"} sends ${sent.length} records`, async () => {
    assert.deepEqual(await sentAt(level, method, fails), sent);
  });
}

test("what is queued when the level falls to off is thrown away at sending", async () => {
  let level: TelemetryLevel = "performance";
  const receiver = createReceiver();
  const telemetry = createTelemetry({
    service: "test",
    version: "1",
    // Reads the variable at each call, so the assignments below take effect at once.
    level: () => level,
    export: { environment: "prod", transport: receiver.transport },
  });
  telemetry.recordSpan("queued", {});
  level = "off";
  await telemetry.flush();
  // With the level raised again, this flush would send the span if the first had kept it in the
  // queue.
  level = "performance";
  await telemetry.flush();
  assert.deepEqual(receiver.spans(), []);
  await telemetry.shutdown();
});

test("a held span is forgotten after a thousand later ones", () => {
  const tracer = createTracer();
  const passed: Span[] = [];
  const trail = errorTrail((span) => passed.push(span));
  const [forgotten, kept] = [tracer.start("forgotten", {}), tracer.start("kept", {})];
  for (const span of [forgotten, kept]) trail(span);
  // The ring has 1000 places. The first two spans take places 0 and 1, 998 others fill the rest,
  // and the last wraps round to overwrite place 0, so only "kept" can still be brought back.
  for (let i = 0; i < 999; i++) trail(tracer.start("other", {}));
  for (const parent of [forgotten, kept]) {
    const child = tracer.start("failed", { parent });
    markFailed(child, "boom");
    trail(child);
  }
  assert.deepEqual(
    passed.map(({ name }) => name),
    ["failed", "failed", "kept"],
  );
});
