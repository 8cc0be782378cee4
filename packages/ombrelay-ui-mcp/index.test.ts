/*
 * Runs the whole chain from an MCP client to the page's control surface. The client starts
 * index.ts as a child process, which finds the bridge in this process through the discovery file
 * and calls it over HTTP; the bridge then runs code against the surface below. The same connection
 * is used before and after the bridge starts.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { runInNewContext } from "node:vm";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { ControlSurface } from "@ombrelay/types/desktop/ui-control";
import { createUiControlServer } from "../../apps/desktop/shell/bridge/ui-control.ts";

const __ombrelayControl: ControlSurface = {
  snapshot: () => ({ route: "/chat" }),
  listActions: () => ["new-chat"],
  context: () => "settings",
  query: (request) => request,
  // An answer with ok set to false is what callBridge reports as a tool error.
  command: () => ({ ok: false, error: "Busy" }),
  execute: (actionId, args) => ({ actionId, args }),
};

test("an MCP client drives the page, and is told when the app is not running", async (t) => {
  const discoveryFile = join(await temporaryFolder(t), "control.json");
  // The code runs in a fresh context whose one added global is the control surface, in place of a
  // real window.
  const executeJavaScript = async (code: string) => runInNewContext(code, { __ombrelayControl });
  const bridge = createUiControlServer({
    appName: "Plenvo",
    appIdentifier: "app.id",
    platform: process.platform,
    discoveryFile,
    env: {},
    getWindow: () => ({ webContents: { executeJavaScript } }),
  });
  // Registered before the start, so the bridge is also stopped when an assertion fails.
  t.after(bridge.stop);
  const client = new Client({ name: "test", version: "1" });
  t.after(() => client.close());
  await client.connect(
    new StdioClientTransport({
      command: process.execPath,
      args: [join(import.meta.dirname, "index.ts")],
      env: { OMBRELAY_UI_CONTROL_DISCOVERY: discoveryFile },
    }),
  );
  // Folds a result into one string, so that a tool error shows up in the comparison as an "Error:
  // " prefix.
  async function call(name: string, input: Record<string, unknown> = {}) {
    const { content, isError } = await client.callTool({ name, arguments: input });
    return `${isError ? "Error: " : ""}${(content as { text: string }[])[0]?.text}`;
  }

  // No discovery file exists yet. The tool's handler throws, and the MCP server hands that to the
  // client as an error result.
  assert.match(await call("ui_health"), /^Error: The app is not running/);
  // The child process needs no restart, since it reads the discovery file anew at each call.
  await bridge.start();
  for (const [tool, input, expected] of [
    ["ui_health", {}, '{"ok":true,"app":"Plenvo","version":2}'],
    ["ui_snapshot", {}, '{"ok":true,"route":"/chat"}'],
    ["ui_actions", {}, '{"ok":true,"actions":["new-chat"]}'],
    ["ui_context", {}, '{"ok":true,"context":"settings"}'],
    ["ui_query", { id: "chats", limit: 2 }, '{"id":"chats","limit":2}'],
    ["ui_command", { id: "send" }, 'Error: {"ok":false,"error":"Busy"}'],
    ["ui_execute", { actionId: "go", args: { to: 1 } }, '{"actionId":"go","args":{"to":1}}'],
  ] as const) {
    assert.equal(await call(tool, input), expected);
  }
});
