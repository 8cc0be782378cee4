/*
 * Checks the span around a request from both ends: the response the caller gets and the span the
 * receiver was sent. Most tests go through `ask`, which handles one request with a fresh telemetry
 * service and then shuts it down, so that the queued span has been sent before it is read. No
 * level is given, so no gate holds a span back. The later tests set up their own service to cover
 * throwing handlers, the middleware and concurrent requests.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { activeTraceContext, createTelemetry, traceHeaders } from "./index.ts";
import type { RequestCall } from "./request-span.ts";
import { attributesOf, createReceiver } from "./testing/receiver.ts";

/**
 * Both ids are in lower-case hex, and the trace id contains letters, so its upper-case form below
 * really differs.
 */
const TRACE = "0af7651916cd43dd8448eb211c80319c";
const CALLER = "b7ad6b7169203331";

type Answer = (call: RequestCall) => Response | Promise<Response>;

/** The response a client gets, and the span that was sent. */
async function ask(answer: Answer, init: RequestInit = {}) {
  const receiver = createReceiver();
  const telemetry = createTelemetry({
    service: "test",
    version: "1",
    export: { environment: "prod", transport: receiver.transport },
  });
  const response = await telemetry.request(new Request("http://127.0.0.1/a", init), answer);
  // The span has ended by the time the response is back, but it still waits in the queue; shutting
  // down sends it without waiting for the flush timer.
  await telemetry.shutdown();
  const [span] = receiver.spans();
  assert.ok(span);
  return { response, span, attributes: attributesOf(span) };
}

test("a request's span names its route, and its trace id is the answer's request id", async () => {
  const { response, span, attributes } = await ask((call) => {
    // The route is read only after the handler returns, so it can be set at any point before that.
    // It is then appended to the span's first name, the method.
    call.route = "/health";
    return new Response("fine", { headers: { "X-Request-Id": "engine-7" } });
  });
  assert.deepEqual([span.name, span.kind, span.status?.code], ["GET /health", 2, undefined]);
  // Compares the complete set, so an extra attribute fails the test too. The routine mark is there
  // because the method is GET.
  assert.deepEqual(attributes, {
    "http.request.method": "GET",
    "brivane.routine": true,
    "http.route": "/health",
    "http.response.status_code": 200,
    "brivane.upstream_request_id": "engine-7",
  });
  // The handler's own "engine-7" has been replaced in the header by the trace id; it was copied to
  // the span before that.
  assert.equal(response.headers.get("x-request-id"), span.traceId);
  assert.equal(await response.text(), "fine");
});

test("an answer that is no error comes back as it is, its body untouched", async () => {
  // The body has the shape of a server error, but with a status below 400 it isn't even read.
  const answer = Response.json({ code: "fine", message: "fine" });
  const { response } = await ask(() => answer);
  assert.equal(response, answer);
  assert.equal(response.bodyUsed, false);
});

test("an answer whose headers can't be changed still gets its request id", async () => {
  // A redirect response has immutable headers, so setting the id throws and the response is
  // rebuilt with its status and location.
  const { response, span } = await ask(() => Response.redirect("http://127.0.0.1/b", 302));
  assert.equal(response.headers.get("x-request-id"), span.traceId);
  assert.deepEqual(
    [response.status, response.headers.get("location")],
    [302, "http://127.0.0.1/b"],
  );
});

// The reference is added only to a JSON object that has the server's error shape and no "jsonrpc"
// or "reference" key. A reference of null counts as present, because the key is what is checked.
// An error that is a plain string is recognised only by the middleware, so here it stays as it is.
for (const { body, status = 500, type = "application/json", gains } of [
  { body: '{"code":"a","message":"b"}', gains: true },
  { body: '{"code":"a","message":"b"}', status: 404, gains: true },
  { body: '{"error":{"message":"b"}}', gains: true },
  { body: '{"code":"a","message":"b"}', type: "text/plain", gains: false },
  { body: '{"code":"a","message":"b","reference":null}', gains: false },
  { body: '{"jsonrpc":"2.0","error":{"message":"b"}}', gains: false },
  { body: '{"error":"b"}', gains: false },
  { body: '[{"code":"a","message":"b"}]', gains: false },
  { body: "null", gains: false },
  { body: "<html>", gains: false },
]) {
  test(`a ${status} of ${type} with ${body} ${gains ? "gains" : "keeps out"} the reference`, async () => {
    // The length is set by hand to show that it is removed when the body grows and kept when the
    // body is untouched.
    const headers = { "content-type": type, "content-length": String(body.length), "x-kept": "1" };
    const { response } = await ask(() => new Response(body, { status, headers }));
    const text = await response.text();
    const reference = response.headers.get("x-request-id");
    // Compared as text, so the reference also has to come last, after the body's own keys.
    assert.equal(text, gains ? JSON.stringify({ ...JSON.parse(body), reference }) : body);
    assert.equal(response.headers.get("content-length"), gains ? null : String(body.length));
    assert.deepEqual([response.status, response.headers.get("x-kept")], [status, "1"]);
  });
}

test("a failure is named by the handler's word, else by the status", async () => {
  const named = await ask((call) => {
    // The handler's word wins over the status; without one, as in the 502 below, the status
    // becomes the error type as a string.
    call.errorType = "internal_error";
    return new Response(null, { status: 500 });
  });
  const unnamed = await ask(() => new Response(null, { status: 502 }));
  assert.deepEqual(
    [named, unnamed].map(({ span, attributes }) => [span.status?.code, attributes["error.type"]]),
    [
      [2, "internal_error"],
      [2, "502"],
    ],
  );
});

test("what a handler throws goes on to the caller, and the span has failed", async () => {
  const receiver = createReceiver();
  const telemetry = createTelemetry({
    service: "test",
    version: "1",
    export: { environment: "prod", transport: receiver.transport },
  });
  const fault = new TypeError("secret");
  // Throws synchronously, but the handler is called inside an async function, so the caller sees a
  // rejected promise.
  const asked = telemetry.request(new Request("http://127.0.0.1/"), () => {
    throw fault;
  });
  // Must be the very same error object, not a copy or a wrapper.
  await assert.rejects(asked, (error) => error === fault);
  await telemetry.shutdown();
  const [span] = receiver.spans();
  // The span was ended although the handler failed, and it names the error's class, not its
  // message.
  assert.equal(span && attributesOf(span)["error.type"], "TypeError");
});

test("a routing framework's chain gets the same span, with the error it caught", async () => {
  const receiver = createReceiver();
  const telemetry = createTelemetry({
    service: "test",
    version: "1",
    export: { environment: "prod", transport: receiver.transport },
  });
  // The framework hands over the error it caught beside a finished 500 response, so the error type
  // comes from that error and not from the status. The string error, which gains nothing from
  // `request`, does get the reference here.
  const answer = await telemetry.middleware(new Request("http://127.0.0.1/a/7"), async () => ({
    answer: Response.json({ error: "no" }, { status: 500 }),
    route: "/a/:id",
    error: new RangeError("secret"),
  }));
  await telemetry.shutdown();
  const [span] = receiver.spans();
  assert.ok(span);
  assert.deepEqual(await answer.json(), { error: "no", reference: span.traceId });
  assert.deepEqual([span.name, attributesOf(span)["error.type"]], ["GET /a/:id", "RangeError"]);
});

// Version 00 allows nothing after the flags, while a later version may carry more fields. Version
// ff, an all-zero trace id and upper-case hex are invalid, and an invalid header is ignored rather
// than refused. A flag of 00 still continues the trace.
for (const { traceparent, continues } of [
  { traceparent: `00-${TRACE}-${CALLER}-00`, continues: true },
  { traceparent: `01-${TRACE}-${CALLER}-01-more`, continues: true },
  { traceparent: `00-${TRACE}-${CALLER}-01-more`, continues: false },
  { traceparent: `ff-${TRACE}-${CALLER}-01`, continues: false },
  { traceparent: `00-${"0".repeat(32)}-${CALLER}-01`, continues: false },
  { traceparent: `00-${TRACE.toUpperCase()}-${CALLER}-01`, continues: false },
]) {
  test(`traceparent ${traceparent} ${continues ? "is continued" : "starts a new trace"}`, async () => {
    const { span } = await ask(() => new Response(), { headers: { traceparent } });
    // A new trace also has no parent, so nothing of a rejected header is left in the span.
    assert.deepEqual(
      [span.traceId === TRACE, span.parentSpanId],
      continues ? [true, CALLER] : [false, undefined],
    );
  });
}

test("each of many requests at once keeps its own trace through its waits, without an export too", async () => {
  const telemetry = createTelemetry({ service: "test", version: "1" });
  const ids = await Promise.all(
    Array.from({ length: 20 }, async (_, place) => {
      let seen: unknown[] = [];
      const answer = await telemetry.request(new Request("http://127.0.0.1/"), async ({ span }) => {
        // Waits one to three turns of the event loop depending on the place, so the 20 requests
        // overlap and finish out of step. A context kept in one shared variable would show another
        // request's span here.
        for (let i = 0; i <= place % 3; i++) await new Promise(setImmediate);
        const { traceId, spanId } = span;
        assert.deepEqual(traceHeaders(), { traceparent: `00-${traceId}-${spanId}-01` });
        seen = [activeTraceContext(), { traceId, spanId }];
        return new Response();
      });
      assert.deepEqual(seen[0], seen[1]);
      return answer.headers.get("x-request-id");
    }),
  );
  // Twenty different ids show that no two requests shared a trace, and that the reference doesn't
  // depend on an export.
  assert.equal(new Set(ids).size, 20);
  // Outside a request there is no active span, so no trace header is offered.
  assert.deepEqual([traceHeaders(), activeTraceContext()], [{}, undefined]);
});
