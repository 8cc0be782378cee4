/*
 * Tests the two browser routes with a pretend desktop port. `installPort` puts the port in place
 * and hands back the mocks that record the end of a turn and of a chat's work. The cases follow a
 * call from the token check through the reshaping of its chat and arguments to the port's answer
 * or refusal.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type BrowserPort, setBrowserPort } from "../core/desktop-slots/browser-port.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { runServer } from "../testing/running-server.ts";

function installPort(t: TestContext, call: BrowserPort["call"] = async () => ({})) {
  const turnEnded = t.mock.fn<BrowserPort["turnEnded"]>();
  const workEnded = t.mock.fn<BrowserPort["workEnded"]>();
  setBrowserPort({ verbNames: [], actionNames: [], call, turnEnded, workEnded, engineEnded() {} });
  // The port is shared by the whole process, so it is removed again, or later tests would find a
  // browser.
  t.after(() => setBrowserPort(null));
  return { turnEnded, workEnded };
}

test("only the server's own token reaches the browser, and only inside the app", async (t) => {
  const { ask } = await runServer(t);
  const { body: owner } = await ask("POST /tokens", { as: "host", body: { scope: "owner" } });
  for (const route of ["POST /app/browser/open", "POST /app/browser-turn-ended"]) {
    // An owner's token is refused in spite of its scope. The client token gets past that check and
    // meets the missing port, since this test installs none.
    assert.equal((await ask(route, { as: String(owner.token), body: {} })).status, 403);
    assert.equal((await ask(route, { as: "client", body: {} })).body.code, "browser_unavailable");
  }
});

test("a call reaches the desktop, whose refusal comes back as its sentence", async (t) => {
  const { ask } = await runServer(t);
  const { turnEnded } = installPort(t, async (verb, args, chat) => {
    if (verb === "reload") throw new Error("No such verb.");
    return { verb, args, chat };
  });
  const post = (path: string, body: object) => ask(`POST /app/${path}`, { as: "client", body });

  // Arguments that are no plain object become `{}`, and a directory that is no text becomes empty.
  // The topmost chat takes the place of `id`, while the calling chat is kept as `agent`.
  const { body } = await post("browser/fill", {
    args: [],
    chat: { id: "ses", topmost: "top", message: "m", directory: 7 },
  });
  const chat = { id: "top", agent: "ses", directory: "" };
  assert.deepEqual(body, { verb: "fill", args: {}, chat });
  // The first refusal comes from the port, the other two from the check of `files` before the port
  // is called. Even an empty list needs the chat's folder, and these calls name no chat.
  for (const [verb, args, message] of [
    ["reload", {}, "No such verb."],
    [
      "fill",
      { files: "a.txt" },
      "web_fill takes files as a list of paths, so nothing was attached.",
    ],
    [
      "fill",
      { files: [] },
      "Brivane Plenvo could not find this chat's folder, so nothing was attached.",
    ],
  ] as const) {
    const refused = { status: 502, body: { code: "browser_failed", message } };
    assert.partialDeepStrictEqual(await post(`browser/${verb}`, { args }), refused);
  }
  await post("browser-turn-ended", { chat: { id: "ses" } });
  assert.deepEqual(turnEnded.mock.calls[0]?.arguments, ["ses"]);
});

test("a chat that was archived while its agent worked loses the tabs opened since at the turn's end", async (t) => {
  // Only the second chat has an `archived` time, so both turns end but only that chat's work does.
  const { baseUrl } = await startRecordingEngine(t, {
    "GET /session/kept": { id: "kept", time: { created: 1 } },
    "GET /session/archived": { id: "archived", time: { created: 1, archived: 2 } },
  });
  const { ask } = await runServer(t, { options: { opencodeBaseUrl: baseUrl } });
  const { workEnded } = installPort(t);
  for (const id of ["kept", "archived"]) {
    await ask("POST /app/browser-turn-ended", { as: "client", body: { chat: { id } } });
  }
  assert.deepEqual(
    workEnded.mock.calls.map(({ arguments: [id] }) => id),
    ["archived"],
  );
});
