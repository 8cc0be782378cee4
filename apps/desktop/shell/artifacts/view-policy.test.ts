/*
 * Checks the decisions about addresses as pure functions, with no view or partition involved. The
 * first test reads links to artifacts, including one that the app made itself. The table after it
 * puts each address through the navigation, request and window rules side by side, so that a
 * change to the shared origin check shows in all of them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { consoleArtifactUrl, parseConsoleArtifactLink } from "./console-links.ts";
import { decideArtifactRequest, decideFrameNavigation, decideWindowOpen } from "./view-policy.ts";

const CONSOLE = "https://console.test";

// "%E0" is no complete UTF-8 sequence, so decoding throws and the id is kept without a name. The
// slash in "Q3/4 plan" travels as "%2F" and stays inside one segment, whereas "x/y" makes two and
// fits no link.
test("a link names an artifact only on the console, and its name survives the viewer's address", () => {
  for (const [url, expected] of [
    [`${CONSOLE}/a/abc/`, { id: "abc", name: null }],
    [`${CONSOLE}/a/abc/content/img/x.png`, { id: "abc", name: null }],
    [`${CONSOLE}/a/abc/%E0`, { id: "abc", name: null }],
    [
      consoleArtifactUrl(CONSOLE, { id: "abc", name: "Q3/4 plan" }),
      { id: "abc", name: "Q3/4 plan" },
    ],
    [`${CONSOLE}/a/abc/x/y`, null],
    [`${CONSOLE}/a/a.c`, null],
    [`${CONSOLE}:444/a/abc`, null],
  ] as const) {
    assert.deepEqual(parseConsoleArtifactLink(url, CONSOLE), expected, url);
  }
});

// After the address come the verdicts for the top frame, an inner frame, a request and a new
// window.
for (const [url, top, inner, request, window] of [
  [`${CONSOLE}/a/abc`, "allow", "allow", "allow", "deny"],
  ["https://other.test/", "external", "deny", "cancel", "external"],
  ["http://console.test/", "external", "deny", "cancel", "external"],
  ["wss://console.test/", "deny", "deny", "cancel", "external"],
  ["file:///etc/hosts", "deny", "deny", "cancel", "external"],
  [`blob:${CONSOLE}/1`, "deny", "allow", "allow", "external"],
  ["no address", "deny", "deny", "cancel", "deny"],
] as const) {
  test(`${url} as a navigation, a request and a new window`, () => {
    const asked = { url, consoleOrigin: CONSOLE };
    assert.equal(decideFrameNavigation({ ...asked, isMainFrame: true }), top);
    assert.equal(decideFrameNavigation({ ...asked, isMainFrame: false }), inner);
    assert.equal(decideArtifactRequest({ url, consoleOrigins: [null, CONSOLE] }), request);
    // With no console known even a "blob:" address is cancelled.
    assert.equal(decideArtifactRequest({ url, consoleOrigins: [null, null] }), "cancel");
    assert.equal(decideWindowOpen(asked), window);
  });
}
