/*
 * Checks the answers that app pages and browser tabs get when they want to use something of the
 * computer, and the microphone question on macOS. A fake session keeps the handlers that the
 * install functions register, and `ask` puts the same question to the check handler and the
 * request handler. Comparing both answers at once shows that the two agree.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Session, WebContents } from "electron";
import { createMicrophoneChannels } from "./microphone.ts";
import {
  installBrowserPanelPermissionHandlers,
  installMediaPermissionHandlers,
} from "./permissions.ts";

type Handler = (...args: unknown[]) => unknown;

function fakeSession() {
  const handlers: Record<string, Handler> = {};
  const session = {
    setPermissionRequestHandler: (handler: Handler) => (handlers.request = handler),
    setPermissionCheckHandler: (handler: Handler) => (handlers.check = handler),
    setDevicePermissionHandler: (handler: Handler) => (handlers.device = handler),
  } as unknown as Session;
  /** The answers to a check and to a request. */
  function ask(page: unknown, permission: string, origin: string, details: object) {
    // The check's answer comes first, the request's second. A handler that was never installed
    // gives undefined or no entry, so the comparison fails.
    const answers = [handlers.check?.(page, permission, origin, details)];
    const answer = (allowed: boolean) => answers.push(allowed);
    // A request carries its address inside the details, whereas a check gets it as an argument.
    handlers.request?.(page, permission, answer, { ...details, requestingUrl: origin });
    return answers;
  }
  return { session, ask, handlers };
}

/**
 * Only its identity matters: the `{}` of the last row below looks the same but is another object,
 * so it is refused.
 */
const appPage = {} as WebContents;

// Each row changes one usual microphone request from the app's page. A row's `details` replace the
// usual ones whole, so "media of no kind" really names none. Where both forms are present, the
// single `mediaType` decides: "video" is refused although the list holds only "audio".
for (const [what, allowed, change] of [
  ["the microphone", true, {}],
  ["the microphone by its one kind", true, { details: { mediaType: "audio" } }],
  ["the microphone on a development page", true, { origin: "http://[::1]:5173" }],
  ["writing the clipboard", true, { permission: "clipboard-sanitized-write", details: {} }],
  ["reading the clipboard", false, { permission: "clipboard-read" }],
  ["the camera with the microphone", false, { details: { mediaTypes: ["audio", "video"] } }],
  ["the camera by its one kind", false, { details: { mediaType: "video", mediaTypes: ["audio"] } }],
  ["media of no kind", false, { details: {} }],
  ["a frame of another site", false, { origin: "https://localhost.a.example" }],
  ["a page of no app window", false, { page: {} }],
] as const) {
  test(`${what}: ${allowed ? "allowed" : "refused"} in the app's partition`, () => {
    const { session, ask } = fakeSession();
    installMediaPermissionHandlers(session, () => [{ webContents: appPage }]);
    const usual = { page: appPage, permission: "media", origin: "file://" };
    const asked = { ...usual, details: { mediaTypes: ["audio"] }, ...change };
    const answers = ask(asked.page, asked.permission, asked.origin, asked.details);
    assert.deepEqual(answers, [allowed, allowed]);
  });
}

test("a browser tab may go full screen, but gets no notifications and no device", () => {
  const { session, ask, handlers } = fakeSession();
  installBrowserPanelPermissionHandlers(session);
  assert.deepEqual(ask({}, "fullscreen", "https://a.example", {}), [true, true]);
  assert.deepEqual(ask({}, "notifications", "https://a.example", {}), [false, false]);
  // `ask` doesn't reach the device handler, so it is called directly.
  assert.equal(handlers.device?.(), false);
});

test("only macOS is asked for the microphone", async () => {
  // Asking changes this status, which lets the test tell the reading before the question from the
  // one after it.
  let status: "not-determined" | "denied" = "not-determined";
  const systemPreferences = {
    getMediaAccessStatus: () => status,
    async askForMediaAccess() {
      status = "denied";
      return false;
    },
  };
  const askOn = (platform: NodeJS.Platform) =>
    createMicrophoneChannels({ platform, systemPreferences })[
      "ombrelay:system:askMicrophoneAccess"
    ]({});
  // Had this call reached the fake, the status would already be "denied" and the macOS case below
  // would fail on `before`.
  assert.deepEqual(await askOn("win32"), { platform: "win32", granted: true, status: "not-mac" });
  assert.deepEqual(await askOn("darwin"), {
    platform: "darwin",
    before: "not-determined",
    after: "denied",
    granted: false,
  });
});
