/*
 * Starts the example app once and drives its page and main process to check what the bridge script
 * carries between them. The tests share that app, so handlers, page variables and displayed text
 * stay for the tests that follow. Pushed messages give the sender nothing to await, so their
 * effect is waited for in the page's text.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { waitFor } from "../launch/control-client.ts";
import { runApp } from "../testing/run-app.ts";

const { control, inPage, inMain, viewId, stop } = await runApp();
after(stop);

/**
 * An element's id doubles as a global variable of the page, so the expression needs no query.
 */
const shows = (id: string, text: string) =>
  waitFor(text, async () => (await inPage(`${id}.textContent`)) === text);

test("the bridge object is there before the page's scripts, again after a reload, and nowhere else", async () => {
  await shows("greeting", "Hello from desktop-stand-in");
  // Cleared first, so the greeting found after the reload can't be the old one.
  await inPage(`greeting.textContent = ""`);
  await inMain(({ BrowserWindow }) => {
    const { webContents } = BrowserWindow.fromId(1)!;
    webContents.reload();
    return new Promise<void>((resolve) => webContents.once("did-finish-load", () => resolve()));
  });
  await shows("greeting", "Hello from desktop-stand-in");
  // The page gets the exposed object alone: require and the binding that carries the messages stay
  // in the bridge script's world.
  const seen = "[typeof example, typeof require, typeof postToMainProcess].join()";
  assert.equal(await inPage(seen), "object,undefined,undefined");
  assert.equal(await control.evaluate(viewId, seen), "undefined,undefined,undefined");
});

test("values cross to the main process and back as structured clones", async () => {
  // Plain JSON would spoil these values: undefined is dropped, NaN becomes null, a map becomes an
  // empty object and a bigint throws.
  const checks = await inPage(`(async () => {
    const sent = { bytes: new Uint8Array([0, 255]), buffer: new ArrayBuffer(3), when: new Date(5),
      none: undefined, odd: NaN, map: new Map([[1, "😀"]]), list: [null, { "\\u0001x": 1n }] };
    const got = await example.invoke("echo", sent);
    return [got.bytes instanceof Uint8Array && got.bytes[1], got.buffer.byteLength, got.when.getTime(),
      "none" in got, String(got.odd), got.map.get(1), typeof got.list[1]["\\u0001x"]];
  })()`);
  assert.deepEqual(checks, [255, 3, 5, true, "NaN", "😀", "bigint"]);
});

test("a 60 MB message arrives whole, also with a character cut in two between its pieces", async () => {
  // An emoji takes two UTF-16 units, so 300,000 of them and the x make 600,001. The second run
  // thus starts at an odd offset, and with pieces of 524,288 units a cut falls in each run, one of
  // them inside a character.
  const isWhole = await inPage(`(async () => {
    const text = ("😀".repeat(300_000) + "x").repeat(2) + "y".repeat(60_000_000);
    return text === await example.invoke("echo", text);
  })()`);
  assert.equal(isWhole, true);
});

test("a failed call rejects with the handler's message and nothing more", async () => {
  await inMain(({ ipcMain }) => {
    // The code is there to show that it gets lost: failureOf would append it to the message if it
    // crossed.
    ipcMain.handle("fail", () => Promise.reject(Object.assign(new Error("No tea."), { code: 1 })));
    ipcMain.handle("function", () => () => {});
  });
  const failureOf = (channel: string) =>
    inPage(`example.invoke("${channel}").catch((error) => error.message + (error.code ?? ""))`);
  assert.equal(await failureOf("fail"), "Error invoking remote method 'fail': Error: No tea.");
  assert.match(String(await failureOf("unknown")), /No handler registered for 'unknown'/);
  assert.match(String(await failureOf("function")), /could not be cloned/);
});

test("a push reaches a subscription until it is ended", async () => {
  await inPage(
    `window.heard = []; window.off = example.onNews((text) => heard.push(text)); example.shout("a")`,
  );
  await shows("news", "A");
  await inPage(`off(); example.shout("b")`);
  // Once B is displayed the second push has arrived, so its absence from heard means that the
  // subscription ended, not that the message is late.
  await shows("news", "B");
  assert.deepEqual(await inPage("heard"), ["A"]);
});

test("a handler learns which frame and address a call came from", async () => {
  await inMain(({ ipcMain }) =>
    ipcMain.handle("who", ({ senderFrame }) => [
      senderFrame?.parent,
      senderFrame?.url.split("/").at(-1),
    ]),
  );
  // The fragment changes just before the call, so the handler must see the frame's current
  // address, not the one it was loaded from. A null parent marks the top frame.
  const sender = await inPage(`location.hash = "here"; example.invoke("who")`);
  assert.deepEqual(sender, [null, "index.html#here"]);
});

test("a picked file has a path, a made-up one has none, and a page's debugger statement doesn't stop it", async () => {
  await control.holdDialogs();
  await inPage("file.click()");
  await control.answer((await control.nextShown("picker")).id, { paths: [import.meta.filename] });
  await waitFor("the file", () => inPage("file.files.length"));
  // A call of pathOf is itself answered while the debugger pauses the page, so the bridge must
  // tell that pause from the one this statement causes, and resume after both.
  const paths = await inPage(`debugger; [file.files[0], new File([], "a")].map(example.pathOf)`);
  assert.deepEqual(paths, [import.meta.filename, ""]);
});

test("a menu item shows a message box, whose answer reaches the page", async () => {
  await control.holdDialogs();
  await control.clickMenu("File", "Tea...");
  await control.answer((await control.nextShown("message-box")).id, { button: "Yes, please" });
  await shows("news", "Yes, please");

  // With holding off, the test gives no answer and the box settles on Cancel by itself.
  await control.holdDialogs(false);
  await control.clickMenu("File", "Tea...");
  await shows("news", "Cancel");
});
