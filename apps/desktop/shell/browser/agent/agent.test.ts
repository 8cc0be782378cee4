// The checks around every call. The verbs are tested on a real browser, in tools/app-tests.
import assert from "node:assert/strict";
import type { EventEmitter } from "node:events";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { fakePanel } from "../panel/testing/fake-panel.ts";
import { createBrowserAgent } from "./agent.ts";

const SCRATCH = "ws_0123456789ab";

async function scene(t: TestContext) {
  const { panel, folder, views, ask } = await fakePanel(t);
  const needs = { mainWindowContents: () => [], switchedOff: async () => null };
  const agent = createBrowserAgent({ ...needs, panel, scratchRoot: folder });
  const call = (
    verb: string,
    { place = SCRATCH, id = "chat", signal = t.signal, args = {} } = {},
  ) =>
    agent.call(
      verb,
      { url: "tea.example", ...args },
      { id, agent: id, directory: join(folder, place) },
      signal,
    );
  return { agent, call, views, ask, panel };
}

test("a call without a chat, with another folder or already stopped opens nothing", async (t) => {
  const { call, views } = await scene(t);
  for (const place of [
    "",
    "..",
    `${SCRATCH}c`,
    "ws_0123456789aB",
    `${SCRATCH}/a`,
    `a/${SCRATCH}`,
  ]) {
    await assert.rejects(call("open", { place }), /not this app's scratch directory/);
  }
  await assert.rejects(call("open", { id: "" }), /names no chat/);
  await assert.rejects(call("open", { signal: AbortSignal.abort(new Error("Stop")) }), /Stop/);
  await nextTurn();
  assert.deepEqual(views, []);
});

test("a call is cut after a minute and its load stopped; its notices wait for the next answer", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { call, views } = await scene(t);
  await call("open");
  const { webContents, page } = views[0]!;
  const stop = t.mock.method(webContents, "stop");
  Object.assign(webContents, {
    debugger: { isAttached: () => true, sendCommand: async () => ({}) },
  });
  t.mock.method(webContents, "loadURL", () => new Promise(() => {}), { times: 1 });

  const cut = assert.rejects(call("navigate"), /did not finish this in 60 seconds/);
  await nextTurn();
  page.onOpen({ url: "https://ad.example/" });
  t.mock.timers.tick(60_000);
  await cut;
  assert.equal(stop.mock.callCount(), 1);
  assert.match(String((await call("open")).notice), /tried to open a pop-up/);
});

test("a yes to a page's question is answered once the file that it begins is saved", async (t) => {
  const { call, views, panel } = await scene(t);
  await call("open");
  const { webContents } = views[0]!;
  Object.assign(webContents, {
    debugger: { isAttached: () => true, sendCommand: async () => ({}) },
  });
  const events: EventEmitter = webContents;
  events.emit("-run-dialog", { dialogType: "confirm", messageText: "Download?" }, () => {});
  const saved = Promise.withResolvers<void>();
  const settled = t.mock.method(panel, "downloadsSettled", () => saved.promise);
  let isAnswered = false;
  const answer = call("act", { args: { action: "dialog", accept: true } }).then((told) => {
    isAnswered = true;
    return told;
  });
  while (settled.mock.callCount() === 0) await nextTurn();
  await nextTurn();
  assert.equal(isAnswered, false);
  saved.resolve();
  assert.match(JSON.stringify(await answer), /Accepted the confirm/);
});

test("a snapshot that waits for a slow site hears that the site has asked the member meanwhile", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { call, views } = await scene(t);
  await call("open");
  const { webContents } = views[0]!;
  const sendCommand = (method: string) =>
    method === "Runtime.evaluate" ? new Promise(() => {}) : Promise.resolve({});
  Object.assign(webContents, { debugger: { isAttached: () => true, sendCommand } });

  const told = assert.rejects(call("snapshot"), /The site asks for a sign-in/);
  await nextTurn();
  const event = { preventDefault() {} };
  const asking = { isProxy: false, host: "tea.example", port: 443 };
  webContents.emit("login", event, { url: webContents.getURL() }, asking, () => {});
  t.mock.timers.tick(15_000);
  await told;
});

test("a page that the agent left unseen opens no file chooser before the member; one that they see does", async (t) => {
  const { agent, call, views, ask } = await scene(t);
  const { tab_id } = await call("open");
  let isShown = true;
  const sendCommand = async (method: string, { enabled }: { enabled?: boolean }) => {
    if (method === "Page.setInterceptFileChooserDialog") isShown = !enabled;
  };
  const debuggerOfPage = { isAttached: () => false, attach() {}, sendCommand };
  Object.assign(views[0]!.webContents, { debugger: debuggerOfPage });
  await call("navigate");
  agent.engineEnded();
  assert.equal(isShown, false);
  ask("show", { x: 0, y: 0, width: 400, height: 300 }, tab_id);
  assert.equal(isShown, true);
});
