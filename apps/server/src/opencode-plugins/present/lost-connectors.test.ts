/*
 * Feeds failed tool calls as events to the feature under test, lets the chat go idle, and checks
 * what was posted to a fake engine. One feature instance serves the whole test, so the list of
 * posted connectors keeps growing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createLostConnectors } from "./lost-connectors.ts";

test("a connector that refused a call is connected afresh, unless only a tool failed or the member has switched it off since", async () => {
  const remote = { type: "remote", url: "https://notes.example" };
  const answers: Record<string, object> = {
    "/config": { mcp: { notes: remote, mail: remote, crm: remote } },
    "/mcp": { notes: { status: "connected" }, mail: { status: "disabled" } },
  };
  const connected: unknown[] = [];
  const asked: string[] = [];
  // The body is stored before anything is awaited. The feature doesn't wait for its POST, yet the
  // entry is there once whenIdle resolves.
  const call = async (method: string, path: string, { body }: { body?: unknown } = {}) => {
    if (method === "POST") connected.push(body);
    else asked.push(path);
    return { data: answers[path] };
  };
  const { onEvent, whenIdle } = createLostConnectors({ client: { call } });
  let said: object = { error: "Unauthorized" };
  const refuse = (tool: string) => {
    const part = { tool, state: { status: "error", ...said } };
    onEvent?.({ type: "message.part.updated", properties: { part } });
  };
  // No connector's.
  refuse("webfetch");
  await whenIdle?.("ses_1");
  assert.ok(!asked.includes("/mcp"));

  ["notes_read", "mail_read", "crm_read"].forEach(refuse);
  await whenIdle?.("ses_1");
  assert.deepEqual(connected, [{ name: "notes", config: remote }]);

  // The counts are running totals: one earlier connection, then the first two wordings add one
  // each, making 2 and 3. The last two don't match as refusals, so it stays at 3.
  for (const { failure, times } of [
    { failure: "Streamable HTTP error: Error POSTing to endpoint: Session not found", times: 2 },
    { failure: "Error POSTing to endpoint (HTTP 404): ", times: 3 },
    { failure: "Error POSTing to endpoint (HTTP 500): ", times: 3 },
    { failure: "404: http://notes.example/tea is in no session", times: 3 },
  ]) {
    said = { failure };
    refuse("notes_read");
    await whenIdle?.("ses_1");
    assert.equal(connected.length, times, failure);
  }
});
