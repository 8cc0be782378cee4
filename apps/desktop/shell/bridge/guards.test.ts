import assert from "node:assert/strict";
import { test } from "node:test";
import type { IpcMain, WebContents } from "electron";
import { createGuards, handleReads, handleRequests } from "./guards.ts";
import { createMemberKeyChannels } from "./member-key.ts";

type Listener = (event: object, ...args: unknown[]) => Promise<unknown>;

const [first, second] = [{}, {}] as [WebContents, WebContents];
const own = { parent: null, url: "file:///app" };
const EMBEDDED = "This action is not available from an embedded frame.";
const FOREIGN = "This action is available to the app's own window only.";

function fakeIpc() {
  const listeners: Record<string, Listener> = {};
  const listen = (channel: string, listener: Listener) => (listeners[channel] = listener);
  return { listeners, ipcMain: { handle: listen, on: listen } as unknown as IpcMain };
}

for (const [who, sender, senderFrame, ...expected] of [
  ["the second app window", second, own, "ran", "key"],
  ["a frame inside the app's page", first, { ...own, parent: {} }, EMBEDDED, EMBEDDED],
  ["a frame that has gone", first, null, EMBEDDED, EMBEDDED],
  ["another view at the app's address", {}, own, FOREIGN, null],
  ["an app window at another address", first, { ...own, url: "https://a.example" }, FOREIGN, null],
] as const) {
  test(`a command and the member key, asked by ${who}`, async (t) => {
    t.mock.method(console, "warn", () => {});
    const { listeners, ipcMain } = fakeIpc();
    const { mainWindow, topFrame, isFromAppPage } = createGuards({
      liveAppWindows: () => [{ webContents: first }, { webContents: second }],
      isOwnPage: (url) => url === own.url,
    });
    const command = t.mock.fn((_event: unknown, word: unknown) => word);
    handleRequests(ipcMain, { command }, mainWindow);
    handleRequests(ipcMain, createMemberKeyChannels({ key: "key", isFromAppPage }), topFrame);

    const answers = Object.values(listeners).map((listener) =>
      listener({ sender, senderFrame }, "ran").catch((error) => error.message),
    );
    assert.deepEqual(await Promise.all(answers), expected);
    assert.equal(command.mock.callCount(), expected[0] === "ran" ? 1 : 0);
  });
}

test("a synchronous read that fails still answers, so the page doesn't hang", (t) => {
  t.mock.method(console, "warn", () => {});
  const { listeners, ipcMain } = fakeIpc();
  handleReads(ipcMain, { read: () => JSON.parse("{") });
  const event = {};
  listeners.read?.(event);
  assert.deepEqual(event, { returnValue: null });
});
