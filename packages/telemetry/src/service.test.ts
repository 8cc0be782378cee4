/*
 * Runs the telemetry service from recording to wire: most tests build one over a receiver that
 * keeps its posts, record spans or logs, and read the parsed bodies back. Records wait in a queue,
 * so `flush` or `shutdown` has to be awaited before the posts are read. The stack, reference and
 * exporter rules are called directly, without a service. The last test posts to a real HTTP server
 * on the local machine.
 */
import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { createTelemetry, referenceOf, type TelemetryOptions } from "./index.ts";
import { createTracer, markFailed } from "./spans.ts";
import { attributesOf, createReceiver } from "./testing/receiver.ts";
import { errorType, safeStack } from "./thrown-errors.ts";
import { transportSpanExporter } from "./transport-exporters.ts";

/**
 * `undefined` gives the receiver's default member and `null` means nobody is signed in, so a test
 * that only wants `more` passes `undefined` first. `more` is spread last and can replace any
 * option set here, such as `service`.
 */
function createFixture(identity?: null, more: Partial<TelemetryOptions> = {}) {
  const receiver = createReceiver(identity);
  const telemetry = createTelemetry({
    service: "test-server",
    version: "0.18.2",
    export: { environment: "staging", transport: receiver.transport },
    ...more,
  });
  return { receiver, telemetry };
}

test("a signed-in member's records go out under their name, with the service's resource", async () => {
  const { receiver, telemetry } = createFixture(undefined, {
    installId: "short77",
    osType: "linux",
  });
  telemetry.recordSpan("done", { durationMs: 5, attributes: { "brivane.trigger": "start" } });
  await telemetry.flush();
  const [post] = receiver.posts;
  assert.equal(post?.address, "https://tessel.example/v1/telemetry/traces");
  assert.deepEqual(
    ["authorization", "x-brivane-org", "content-type"].map((name) => post?.headers.get(name)),
    ["Bearer member-token", "org-1", "application/json"],
  );
  const resource = post?.body.resourceSpans?.[0]?.resource ?? { attributes: [] };
  // The instance id is a fresh UUID for each service, so it is taken out and checked by its shape
  // before the exact comparison.
  const { "service.instance.id": instance, ...attributes } = attributesOf(resource);
  assert.match(String(instance), /^[\da-f-]{36}$/);
  // No `brivane.install_id` here: "short77" has 7 characters and the pattern asks for at least 8.
  assert.deepEqual(attributes, {
    "service.name": "test-server",
    "service.version": "0.18.2",
    "os.type": "linux",
    "deployment.environment.name": "staging",
  });
  await telemetry.shutdown();
});

test("without a sign-in only errors go out, without a name", async () => {
  const { receiver, telemetry } = createFixture(null);
  telemetry.recordSpan("fine", {});
  telemetry.log("info", "fine");
  await telemetry.flush();
  assert.equal(receiver.posts.length, 0);
  telemetry.recordSpan("fine", {});
  telemetry.recordSpan("failed", { failure: { type: "no_models" } });
  await telemetry.shutdown();
  assert.deepEqual(
    receiver.posts.map(({ address, headers, credentials }) => [
      address,
      headers.has("authorization"),
      credentials,
    ]),
    [["https://tessel.example/v1/telemetry-anon/traces", false, "omit"]],
  );
  assert.deepEqual(
    receiver.spans().map(({ name }) => name),
    ["failed"],
  );
});

test("what a failed send leaves out for want of a sign-in is not counted twice", async () => {
  let unsent = 0;
  const transport = {
    signedIn: async () => false,
    send: async () => false,
    // Reads a variable declared further down, which works because the exporter first calls this
    // after that declaration has run.
    sendAnonymous: async () => isReachable,
  };
  const source = { resource: {}, scope: { name: "test", version: "1" } };
  const countUnsent = (records: number) => (unsent += records);
  const exporter = transportSpanExporter({ transport, source, countUnsent });
  const tracer = createTracer();
  const [fine, failed] = [tracer.start("fine", {}), tracer.start("failed", {})];
  markFailed(failed, "boom");
  let isReachable = false;
  // Array elements are evaluated in order, so `unsent` is read after the export has settled. The
  // failed send counts 0, as the queue would count both records; the later success counts 2 - 1 =
  // 1.
  assert.deepEqual([await exporter.export([fine, failed]), unsent], [false, 0]);
  isReachable = true;
  assert.deepEqual([await exporter.export([fine, failed]), unsent], [true, 1]);
});

test("a span ends once", async () => {
  const { receiver, telemetry } = createFixture();
  const span = telemetry.startSpan("work", {}, { root: true, startTime: 1000 });
  // Milliseconds become nanoseconds: 1000 and 3500 come out as 1000000000 and 3500000000. The
  // second `end` returns early, so "late" neither moves the end nor sets a failed status.
  span.end(undefined, 3500);
  span.end("late");
  await telemetry.shutdown();
  const sent = receiver
    .spans()
    .map((one) => [one.startTimeUnixNano, one.endTimeUnixNano, one.status]);
  assert.deepEqual(sent, [["1000000000", "3500000000", {}]]);
});

test("dropped records are counted in a metric that starts at 0", async () => {
  const { receiver, telemetry } = createFixture(undefined, { service: "test" });
  // Looks at the newest post alone, so the metrics must be the last thing that a flush sends.
  const counts = () => {
    const text = JSON.stringify(receiver.posts.at(-1)?.body);
    return [...text.matchAll(/"stringValue":"(traces|logs)".*?"asDouble":(\d+)/g)].map((found) =>
      found.slice(1),
    );
  };
  await telemetry.flush();
  assert.deepEqual(counts(), [
    ["traces", "0"],
    ["logs", "0"],
  ]);
  // 1003 spans in one synchronous loop, with 3 expected as dropped: the queue has room for 1000.
  for (let i = 0; i < 1003; i++) telemetry.recordSpan("many", {});
  await telemetry.flush();
  assert.deepEqual(counts()[0], ["traces", "3"]);
  await telemetry.shutdown();
});

test("an error span says what failed and where, never the message", async () => {
  const { receiver, telemetry } = createFixture();
  // The message's second line looks like a stack frame; `safeStack` drops it by cutting the stack
  // after the whole message.
  const error = new RangeError("my secret\n    at /home/ada/secret.txt");
  telemetry.recordError("main.uncaught_exception", error, [import.meta.dirname]);
  await telemetry.shutdown();
  const [event] = receiver.spans()[0]?.events ?? [];
  assert.ok(event);
  const { "exception.type": type, "exception.stacktrace": stack } = attributesOf(event);
  assert.equal(type, "RangeError");
  assert.match(String(stack), /^RangeError\n {4}at .*~\/service\.test\.ts/);
  assert.doesNotMatch(String(stack), /secret/);
});

test("a stack holds no line of a message that was changed afterwards", () => {
  const error = new Error("Meet me\n    at the secret place");
  assert.match(String(error.stack), /secret/);
  // The stack keeps its first text, so the new message isn't found in it and only frames ending in
  // a line and column number are kept. "at the secret place" has neither.
  error.message = `Could not save: ${error.message}`;
  const stack = safeStack(error, []);
  assert.match(stack, /^Error\n {4}at .*service\.test\.ts/);
  assert.doesNotMatch(stack, /secret/);
});

test("a stack is short and names nobody", () => {
  const error = new Error("x");
  const frames = [
    "at a (/home/ada/project/a.js:1:1)",
    "at b (C:\\Users\\ada\\b.js:1:1)",
    "at c (/opt/app/c.js:1:1)",
    "at e (c:\\Users\\Ada Byron\\e.js:1:1)",
    "at f (file:///D:/Ada%20Byron/f.js:1:1)",
    ...Array.from({ length: 60 }, () => `at ${"d".repeat(400)}`),
  ];
  error.stack = `Error: x\n${frames.map((frame) => `    ${frame}`).join("\n")}`;
  // The folder "/" is ignored for its length of 1; otherwise each slash would turn into "~".
  // "D:\Ada Byron" also matches in its URL form, "D:/Ada%20Byron".
  const lines = safeStack(error, ["/opt/app", "/", "D:\\Ada Byron"]).split("\n");
  assert.deepEqual(lines.slice(0, 6), [
    "Error",
    "    at a (~/project/a.js:1:1)",
    "    at b (~\\b.js:1:1)",
    "    at c (~/c.js:1:1)",
    "    at e (~\\e.js:1:1)",
    "    at f (file:///~/f.js:1:1)",
  ]);
  // The 65 frames are cut to 40, plus the type line: 41. Index 6 is the first long frame, 407
  // characters cut to 300.
  assert.deepEqual([lines.length, lines[6]?.length], [41, 300]);
  assert.equal(safeStack("text", []), "NonError");
  assert.equal(errorType(Object.assign(new Error(), { name: "Not found!" })), "Error");
});

test("a log record keeps numbers, fixed words and the active trace", async () => {
  const { receiver, telemetry } = createFixture();
  const span = telemetry.startSpan("work");
  // `run` makes the span active during the call, which is how the log record gets its span id.
  span.run(() =>
    telemetry.log("error", "request failed", { status: 500, path: "/a", method: "GET", list: [1] }),
  );
  span.end();
  await telemetry.shutdown();
  const [record] = receiver.logs();
  assert.ok(record);
  assert.deepEqual(attributesOf(record), {
    "http.response.status_code": 500,
    "http.request.method": "GET",
  });
  assert.equal(record.body?.stringValue, "request failed");
  assert.equal(record.spanId, receiver.spans()[0]?.spanId);
});

test("an answer's reference is the first trace id it names", () => {
  const [a, b] = ["a".repeat(32), "b".repeat(32)];
  const headers = new Headers({ "x-request-id": b });
  assert.equal(referenceOf(headers, { reference: a }), a);
  assert.equal(referenceOf(headers, { reference: "engine-7" }), b);
  assert.equal(referenceOf(new Headers(), "text"), undefined);
});

test("a service with an endpoint of its own sends to it and passes on what others serialised", async (t) => {
  const received: unknown[] = [];
  const collector = createServer(async (request, response) => {
    const body = (await request.toArray()).join("");
    received.push([request.url, request.headers.authorization, body.includes("own span")]);
    response.end();
  }).listen(0, "127.0.0.1");
  t.after(() => collector.close());
  // The port can be read only once the server listens. The handler is attached in the same tick as
  // `listen`, so the event can't be missed.
  await new Promise((resolve) => collector.once("listening", resolve));
  const { port } = collector.address() as AddressInfo;
  const telemetry = createTelemetry({
    service: "gateway",
    version: "1",
    level: () => "errors",
    export: { environment: "prod", endpoint: `http://127.0.0.1:${port}/`, token: "t" },
  });
  telemetry.recordSpan("own span", { failure: { type: "boom" } });
  telemetry.relay?.forward("logs", "{}", 2);
  telemetry.relay?.forward("profiles", "{}", 2);
  await telemetry.shutdown();
  // Sorting makes the comparison independent of which post arrives first. The relayed "profiles"
  // body is expected to send nothing.
  assert.deepEqual(received.sort(), [
    ["/v1/logs", "Bearer t", false],
    ["/v1/traces", "Bearer t", true],
  ]);
});
