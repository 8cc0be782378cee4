/*
 * Checks the one-time approvals through granting and consuming alone. The first test replaces the
 * clock with a variable so that it can reach the expiry at once, and the second fills one kind
 * past its limit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { APPROVAL_TTL_MS, createMemberApprovals, MAX_APPROVALS } from "./approvals.ts";

test("each approval is good once, for its own subject, for two minutes", () => {
  let now = 0;
  const { grantApproval, consumeApproval } = createMemberApprovals(() => now);
  // The first two paths resolve to the same key, so that key holds two approvals and only a third
  // use fails.
  for (const path of ["/w/a/../p.html", "/w/p.html", "/w/late.html"])
    grantApproval("publish", path);
  assert.ok(!consumeApproval("withdraw", "/w/p.html"));
  const uses = [1, 2, 3].map(() => consumeApproval("publish", "/w/p.html"));
  assert.deepEqual(uses, [true, true, false]);
  // Granted at 0, the approval expires at exactly this time, and only an expiry later than now
  // counts as live.
  now = APPROVAL_TTL_MS;
  assert.ok(!consumeApproval("publish", "/w/late.html"));
});

test("when the list is full, the subject that was approved first makes room", () => {
  const { grantApproval, consumeApproval } = createMemberApprovals();
  for (let id = 0; id <= MAX_APPROVALS; id++) grantApproval("withdraw", `${id}`);
  assert.deepEqual(
    [consumeApproval("withdraw", "0"), consumeApproval("withdraw", "1")],
    [false, true],
  );
});
