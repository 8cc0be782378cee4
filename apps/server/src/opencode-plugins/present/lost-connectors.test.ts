import assert from "node:assert/strict";
import { test } from "node:test";
import { createLostConnectors } from "./lost-connectors.ts";

test("a connector that refused a call is connected afresh, unless the member has switched it off since", async () => {
  const remote = { type: "remote", url: "https://notes.example" };
  const answers: Record<string, object> = {
    "/config": { mcp: { notes: remote, mail: remote, crm: remote } },
    "/mcp": { notes: { status: "connected" }, mail: { status: "disabled" } },
  };
  const connected: unknown[] = [];
  const asked: string[] = [];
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

  said = { failure: "HTTP 404" };
  refuse("notes_read");
  await whenIdle?.("ses_1");
  assert.equal(connected.length, 2);
});
