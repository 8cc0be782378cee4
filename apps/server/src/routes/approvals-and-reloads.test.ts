/*
 * Calls the route handlers directly, without a server, on real approval and reload-event services.
 * `operations` builds a fresh set for each test and returns the services too, so that a test can
 * cause a change on one side and see it through a route on the other.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createApprovalService } from "../core/changes/approvals.ts";
import { createReloadEventStore } from "../core/changes/reload-events.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { createApprovalAndReloadRoutes } from "./approvals-and-reloads.ts";
import type { RouteName } from "./rows.ts";

/** The routes, with the services that they use. */
function operations() {
  // In manual mode a request stays open until it is answered, and the minute's timeout is far
  // longer than a test takes.
  const approvals = createApprovalService({ mode: "manual", timeoutMs: 60_000 });
  const reloadEvents = createReloadEventStore();
  const workspaceOf = async () => ({ id: "ws_1" }) as WorkspaceInfo;
  const handlers = createApprovalAndReloadRoutes({ workspaceOf, reloadEngine: async () => {} });
  const ask = async (name: RouteName, { id = "", query = "", body = {} } = {}) => {
    const url = new URL(`http://127.0.0.1/?${query}`);
    const request = new Request(url, { method: "POST", body: JSON.stringify(body) });
    // The cast hides that this is a partial context: there is no `config`, so a query with
    // `check=skills` can't be used here.
    const context = { request, url, params: { id }, approvals, reloadEvents };
    const answer = await handlers[name]?.(context as unknown as RouteContext);
    return (await answer?.json()) as Record<string, unknown>;
  };
  return { approvals, reloadEvents, ask };
}

// Only the exact word "allow" lets a write go on. Another spelling or a missing reply denies it.
for (const { body, allowed } of [
  { body: { reply: "allow" }, allowed: true },
  { body: { reply: "ALLOW" }, allowed: false },
  { body: {}, allowed: false },
]) {
  test(`${JSON.stringify(body)} ${allowed ? "lets a waiting write go on" : "ends a waiting write"}`, async () => {
    const { approvals, ask } = operations();
    const write = { workspaceId: "ws_1", action: "plugins.add", summary: "Add it", paths: [] };
    // Not awaited yet: the promise settles once the request is answered below, so waiting here
    // would hold up the test.
    const decided = approvals.requestApproval({ ...write, actor: { type: "remote" } });
    const { items } = await ask("GET /approvals");
    const [pending] = items as { id: string }[];
    assert.partialDeepStrictEqual(pending, write);

    const answer = { id: pending?.id, body };
    assert.deepEqual(await ask("POST /approvals/:id", answer), { ok: true, allowed });
    assert.equal((await decided).allowed, allowed);
    // An answer uses the request up, so a second one finds nothing to decide.
    await assert.rejects(ask("POST /approvals/:id", answer), { code: "approval_not_found" });
  });
}

test("a window hears of each change after the last answer it got", async () => {
  const { reloadEvents, ask } = operations();
  const change = { type: "skill", action: "updated" } as const;
  reloadEvents.recordDebounced("ws_1", "skills", change);
  // An empty `since` counts as none, so the change recorded before the first poll is included.
  const first = await ask("GET /workspace/:id/events", { query: "since=" });
  assert.partialDeepStrictEqual(first, { items: [{ reason: "skills" }], workspaceId: "ws_1" });

  const query = `since=${first["cursor"]}`;
  assert.deepEqual(await ask("GET /workspace/:id/events", { query }), { ...first, items: [] });
  // The same change after the cursor must come back as a new item, not be lost in the one already
  // delivered.
  reloadEvents.recordDebounced("ws_1", "skills", change);
  const { items } = await ask("GET /workspace/:id/events", { query });
  assert.partialDeepStrictEqual(items, [{ trigger: change }]);
});
