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
  const call = async (method: string, path: string, { body }: { body?: unknown } = {}) => {
    if (method === "POST") connected.push(body);
    return { data: answers[path] };
  };
  const { onEvent, whenIdle } = createLostConnectors({ client: { call } });
  for (const tool of ["notes_read", "mail_read", "crm_read"]) {
    const part = { tool, state: { status: "error", error: "Unauthorized" } };
    onEvent?.({ type: "message.part.updated", properties: { part } });
  }
  await whenIdle?.("ses_1");
  assert.deepEqual(connected, [{ name: "notes", config: remote }]);
});
