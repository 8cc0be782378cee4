// What the page asks of the operating system, and what other programs ask of the page.
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { startApp } from "./start-app.ts";

const app = await startApp({ env: { OMBRELAY_DEV_MODE: "1" } });

/** Starts an MCP server by the command line that the app hands out. */
async function connectMcp(commandLine: string[] | null, env?: Record<string, string>) {
  // If the app has no command to hand out, taking null apart throws here and fails the test.
  const [command, ...args] = commandLine!;
  const client = new Client({ name: "test", version: "1" });
  await client.connect(new StdioClientTransport({ command: command!, args, env }));
  return {
    async call(name: string, input: Record<string, unknown> = {}) {
      const { content } = await client.callTool({ name, arguments: input });
      // Expects the tool's first piece of content to be a text that holds JSON; any other reply
      // throws.
      return JSON.parse((content as { text: string }[])[0]!.text);
    },
    // Lets `await using` close the client when the test's block ends, also after a failed
    // assertion, so no server process is left behind.
    [Symbol.asyncDispose]: () => client.close(),
  };
}

test("an MCP client drives the page, and finds a development run's computer-use helper", async () => {
  // The environment belongs to the command: it holds the path of the file through which the server
  // finds the running window.
  await using ui = await connectMcp(
    await app.invoke("getOmbrelayUiMcpCommand"),
    await app.invoke("getOmbrelayUiMcpEnvironment"),
  );
  // The state is read first and then expected to be reversed, so the test works whether the
  // sidebar starts open or closed.
  const { sidebarOpen } = await ui.call("ui_snapshot");
  assert.equal((await ui.call("ui_execute", { actionId: "toggle-sidebar" })).ok, true);
  assert.equal((await ui.call("ui_snapshot")).sidebarOpen, !sidebarOpen);

  await using helper = await connectMcp(await app.invoke("getComputerUseMcpCommand"));
  assert.equal((await helper.call("check_permissions")).accessibility, false);
});

test("a picked file reaches the page as bytes; only a project's file can be trashed", async () => {
  const [inside, outside] = [join(app.project, "tea.txt"), join(app.home, "tea.txt")];
  for (const path of [inside, outside]) await writeFile(path, "tea");
  await app.control.holdDialogs();
  // Not awaited yet, because it resolves only when the picker is answered. "tea" has exactly three
  // bytes, so the file just fits the limit, and 116, 101, 97 are its letters.
  const picking = app.invoke("pickFilesToAttach", { maxBytes: 3 });
  const picker = await app.control.nextShown("picker");
  assert.notEqual(picker.windowId, null);
  await app.control.answer(picker.id, { paths: [outside] });
  assert.deepEqual(await picking, [
    { name: "tea.txt", size: 3, data: Uint8Array.of(116, 101, 97) },
  ]);

  assert.equal(await app.invoke("__openPath", inside), "");
  assert.equal((await app.control.nextShown("opened-path")).path, inside);
  // The refusal comes back as a text in the result and not as a rejected call, so it must be
  // matched and not caught.
  assert.match((await app.invoke("__trashItem", outside)) ?? "", /not in one of your folders/);
  await app.invoke("__trashItem", inside);
  // Checks both files, since a refusal in words alone would not prove that the outside file was
  // left in place.
  assert.deepEqual([existsSync(inside), existsSync(outside)], [false, true]);
});

test("a project's instructions are saved in its folder", async () => {
  await app.invoke("writeProjectInstructions", app.project, "Be brief.");
  // The text was passed without a line break at its end, and the file gets one.
  assert.equal(await readFile(join(app.project, "AGENTS.md"), "utf8"), "Be brief.\n");
  await assert.rejects(app.invoke("readProjectInstructions", app.home), /not one of your folders/);
});

test("the page gives the window its name, and the menu its words and its place", async () => {
  await app.invoke("__applyBrandAppName", "Acme");
  await app.invoke("__setApplicationMenuText", { file: "Datei" });
  await app.invoke("__setApplicationMenuVisible", true);
  const [window] = await app.control.windows();
  assert.deepEqual([window?.title, window?.menuBarVisible], ["Acme", true]);
  assert.ok((await app.control.menu()).some(({ label }) => label === "Datei"));
});

test("a quit removes the file that leads other programs to the window", async () => {
  // The path has to be asked for before the quit, as nobody answers afterwards. This test leaves
  // the app stopped, so it has to stay the last.
  const { OMBRELAY_UI_CONTROL_DISCOVERY: file } = await app.invoke("getOmbrelayUiMcpEnvironment");
  assert.equal(existsSync(file), true);
  await app.quit();
  assert.equal(existsSync(file), false);
});
