// The page in a real browser, with the whole server behind it and an engine that answers on cue.
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { findChromium, waitLimitMs } from "desktop-stand-in";
import { type Browser, chromium } from "playwright-core";
import { runServer } from "../../testing/running-server.ts";

test("a chat begun with the address's token grows as the answer comes and outlives a reload; a refused prompt isn't lost; a file uploads", async (t) => {
  // A failed launch becomes a value, so a machine without a usable browser skips the test and
  // doesn't fail it.
  const browser = await startBrowser().catch((error: Error) => error);
  if (browser instanceof Error) return t.skip(`No browser starts here: ${browser.message}`);
  t.after(() => browser.close());
  // The engine starts first because the server needs its address, whose port is only known once it
  // listens.
  const engine = await startEngine(t);
  const { address, config } = await runServer(t, { options: { opencodeBaseUrl: engine.url } });

  const page = await browser.newPage();
  page.setDefaultTimeout(waitLimitMs());
  // Waits until the exact text is visible and fails at the page's time limit. Being exact, "Soup"
  // doesn't match "Soup and bread."
  const shows = (text: string) => page.getByText(text, { exact: true }).waitFor();
  await page.goto(`${address}/ui#token=client-token`);
  // The page has to find the first workspace itself and move there, with the token gone from the
  // address.
  await page.waitForURL(`${address}/w/${config.workspaces[0]?.id}/ui`);
  await shows("connected");

  // The tags must appear as typed. The check after the reload looks for them as literal text.
  await page.getByLabel("Prompt").fill("What's for <b>lunch</b>?");
  await page.getByRole("button", { name: "Send prompt" }).click();
  await shows("sse.connected");
  await shows("Prompt accepted");
  // The event carries no text, only a type, so the page has to fetch the messages again to show
  // each longer answer.
  for (const soFar of ["Soup", "Soup and bread."]) {
    engine.answer(soFar);
    await shows(soFar);
  }
  await shows("running");
  engine.rest();
  await shows("idle");
  await page.getByRole("button", { name: "Stop SSE" }).click();
  await shows("SSE disconnected");

  await page.getByLabel("Prompt").fill("And for dinner?");
  // From here on every prompt gets a 400. The field must keep its text, and the engine's message
  // must reach the status line.
  engine.refusePrompts();
  await page.getByRole("button", { name: "Send prompt" }).click();
  await shows("prompt.failed");
  assert.match(await page.locator("#status").innerText(), /No kitchen/);
  assert.equal(await page.getByLabel("Prompt").inputValue(), "And for dinner?");

  // The address no longer holds the token, so the page must take it from sessionStorage, and it
  // must rebuild the chat from the engine's messages.
  await page.reload();
  await shows("What's for <b>lunch</b>?");
  await shows("Soup and bread.");

  await page.locator("#config-tab").click();
  const menu = { name: "menu.txt", mimeType: "text/plain", buffer: Buffer.from("Soup") };
  await page.getByLabel("File to upload").setInputFiles(menu);
  await page.getByRole("button", { name: "Upload to inbox" }).click();
  await shows("Uploaded");
});

async function startBrowser(): Promise<Browser> {
  const { path: executablePath, environment } = await findChromium();
  return chromium.launch({ executablePath, env: { ...process.env, ...environment } });
}

/**
 * A small engine with a single session, held in memory. The request handler and the returned
 * controls share the messages, the open event stream and the refusal switch, so the test steers
 * what the page sees next.
 */
async function startEngine(t: TestContext) {
  const messages: object[] = [];
  let events: ServerResponse | undefined;
  let refuses = false;
  const say = (role: string, text: string) => ({ info: { role }, parts: [{ type: "text", text }] });

  const server = createServer(async (request, response) => {
    // The query is cut off so that a route matches whatever parameters come with it.
    const route = `${request.method} ${request.url?.split("?")[0]}`;
    response.setHeader("content-type", "application/json");
    if (route === "GET /event") {
      // setHeader returns the response, which is kept open for later events. A newer stream takes
      // the place of the older one.
      events = response.setHeader("content-type", "text/event-stream");
      // Sends the headers at once; otherwise the other side would wait for the first event before
      // it saw the stream open.
      return response.flushHeaders();
    }
    if (route === "POST /session/chat-1/prompt_async") {
      // Refused before the message is stored, so a refused prompt never shows up in the list.
      if (refuses) {
        response.statusCode = 400;
        return response.end(JSON.stringify({ message: "No kitchen" }));
      }
      const { parts } = (await json(request)) as { parts: { text: string }[] };
      messages.push(say("user", parts[0]?.text ?? ""));
    }
    // Every other route, creating a session among them, gets the same session id.
    const isList = route === "GET /session/chat-1/message";
    response.end(JSON.stringify(isList ? messages : { id: "chat-1" }));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  t.after(() => {
    // The event stream never ends by itself, and close() alone would leave it open and keep the
    // process alive.
    server.closeAllConnections();
    server.close();
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    answer(soFar: string) {
      // Place 1 is the answer to the one accepted prompt at place 0. Each call replaces it, so the
      // prompt must come first.
      messages[1] = say("assistant", soFar);
      events?.write('data: {"type":"message.part.updated"}\n\n');
    },
    refusePrompts: () => void (refuses = true),
    rest: () => events?.write('data: {"type":"session.idle"}\n\n'),
  };
}
