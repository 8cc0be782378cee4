/*
 * Checks the page's bridge object against a plain event emitter in place of the runtime's
 * messaging: pushes are emitted by hand, and synchronous reads fail. The tests cover the fallbacks
 * of failed reads, the arguments and the ending of subscriptions, and links that arrive before the
 * page subscribes.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { IpcRenderer } from "electron";
import { createBridgeObject, createPageIpc } from "./bridge-object.ts";

const refuse = () => assert.fail("refused");

function setUp() {
  const ipcRenderer = Object.assign(new EventEmitter(), { sendSync: refuse });
  const bridge = createBridgeObject({
    ipc: createPageIpc(ipcRenderer as unknown as IpcRenderer),
    getPathForFile: refuse,
    platform: "win32",
    runtimeVersion: "45.0.0",
    evalProbes: false,
  });
  // "event" takes the place of the runtime's event object, so a listener that passed it on would
  // show up in `seen`.
  const push = (channel: string, payload: unknown) => ipcRenderer.emit(channel, "event", payload);
  return { bridge, push };
}

test("the object is whole when the reads fail", () => {
  const { meta, pathForFile } = setUp().bridge;
  assert.deepEqual([meta.desktopBootstrap, meta.lastRun, meta.platform], [null, null, "windows"]);
  assert.equal(pathForFile({}), null);
});

test("a subscription gets the payload alone, and ends without ending another", () => {
  const { bridge, push } = setUp();
  const seen: unknown[] = [];
  const callback = (...args: unknown[]) => seen.push(args);
  const stopFirst = bridge.menu.onZoom(callback);
  bridge.menu.onZoom(callback);
  push("ombrelay:menu:zoom", "in");
  stopFirst();
  push("ombrelay:menu:zoom", "out");
  // "in" reaches both subscriptions although they share one callback; after `stopFirst` only the
  // second is left for "out".
  assert.deepEqual(seen, [["in"], ["in"], ["out"]]);
});

test("a page that subscribes late still gets each link, once", () => {
  const { bridge, push } = setUp();
  const seen: string[][] = [];
  push("ombrelay:links:open", ["a://early"]);
  const stop = bridge.links.onOpen((links) => seen.push(links));
  push("ombrelay:links:open", ["a://later"]);
  stop();
  bridge.links.onOpen((links) => seen.push(links));
  assert.deepEqual(seen, [["a://early"], ["a://later"]]);
});
