/*
 * Checks that a waiting write is settled once, by an answer, a time-out or its caller's abort, and
 * then leaves the list. Requests are registered synchronously, so list() already shows them before
 * the promise is awaited.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createApprovalService, requireApproval } from "./approvals.ts";

const write = { workspaceId: "ws_1", action: "plugins.add", summary: "Add plugin x", paths: [] };

test("a write waits for the answer and goes on only when it is allowed", async () => {
  const approvals = createApprovalService({ mode: "manual", timeoutMs: 60_000 });
  const allowed = requireApproval({ approvals }, write);
  const denied = requireApproval({ approvals }, { ...write, action: "plugins.remove" });
  const [first, second] = approvals.list();
  assert.ok(first && second);
  assert.equal(second.action, "plugins.remove");

  // The later request is answered first, which shows that an answer settles just the request with
  // its id.
  assert.deepEqual(approvals.respond(second.id, "deny"), { allowed: false });
  await assert.rejects(denied, {
    status: 403,
    code: "write_denied",
    details: { requestId: second.id, reason: "denied" },
  });
  assert.deepEqual(approvals.list(), [first]);
  assert.deepEqual(approvals.respond(first.id, "allow"), { allowed: true });
  await allowed;
  // The first answer removed the id from the map, so a second one can't decide again.
  assert.equal(approvals.respond(first.id, "allow"), undefined);
});

test("a write that nobody answers is denied after the time-out, however long that is", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // Node runs a timer of 2 ** 40 ms after 1 ms, so without the service's cap this write would be
  // denied before the check at 29,999 ms.
  for (const timeoutMs of [30_000, 2 ** 40]) {
    const approvals = createApprovalService({ mode: "manual", timeoutMs });
    const asked = requireApproval({ approvals }, write);
    t.mock.timers.tick(29_999);
    assert.equal(approvals.list().length, 1);
    t.mock.timers.tick(2 ** 31);
    await assert.rejects(asked, { code: "write_denied" });
    assert.deepEqual(approvals.list(), []);
  }
});

test("a write whose caller has given up is no longer asked about, nor made", async () => {
  const approvals = createApprovalService({ mode: "manual", timeoutMs: 60_000 });
  const caller = new AbortController();
  const asked = requireApproval({ approvals, request: caller }, write);
  caller.abort();
  // An abort listener added now would never fire, so the service has to look at signal.aborted
  // itself.
  const askedLate = requireApproval({ approvals, request: caller }, write);
  assert.deepEqual(approvals.list(), []);
  await assert.rejects(asked, { code: "write_denied" });
  await assert.rejects(askedLate, { code: "write_denied" });
});

test("where approval is automatic nothing waits", async () => {
  // Auto mode returns before a timer or a map entry is made, so the time-out of 0 denies nothing.
  const approvals = createApprovalService({ mode: "auto", timeoutMs: 0 });
  const asked = requireApproval({ approvals }, write);
  assert.deepEqual(approvals.list(), []);
  await asked;
});
