/*
 * Checks the wording, escaping and optional parts of the answer page by matching the HTML string
 * that callbackPage returns, with no server or browser involved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { callbackPage } from "./answer-pages.ts";

test("a page is in a shipped language, or else in English", () => {
  assert.match(callbackPage("failed", "fi", "App"), /lang="fi".*Palaa App -sovellukseen/s);
  // Plain objects inherit "constructor", so a bare lookup in a table of languages would find
  // something for it.
  for (const language of ["de", "sv-SE", "constructor", 7, undefined]) {
    assert.match(callbackPage("failed", language, "App"), /lang="en".*Go back to App/s);
  }
});

test("the app's name and link go in literally and escaped", () => {
  const page = callbackPage("signedIn", "en", "<A> $& B", 'app://"');
  assert.ok(page.includes("<p>&lt;A&gt; $&amp; B has moved on"));
  assert.ok(page.includes('<a href="app://&quot;">Open &lt;A&gt; $&amp; B</a>'));
});

test("only the signed-in page has the mark, and only a page with a link has a button", () => {
  assert.match(callbackPage("signedIn", "en", "App"), /<svg/);
  assert.doesNotMatch(callbackPage("elsewhere", "en", "App"), /<svg|<a /);
});
