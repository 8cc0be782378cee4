/*
 * Drives the site questions with events raised by hand on a fake page, then compares the open
 * questions and the replies that the site gets. Every test starts from a fresh tab that loads
 * own.example and is held by the member. Ids count up from site_question_1 within a test, and only
 * accepted requests use one up, so the ids in the answers depend on what was turned away before.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fakeWindow, raise } from "../windows/testing/fake-windows.ts";
import type { BrowserTab } from "./panel/tab.ts";
import { createPopupGate } from "./popup-gate.ts";
import { createSiteQuestions } from "./site-questions.ts";

function watchedTab() {
  const questions = createSiteQuestions({ send() {} });
  const { webContents: page } = fakeWindow();
  void page.loadURL("https://own.example/");
  const tab = { holder: "member" as BrowserTab["holder"], popups: createPopupGate() };
  questions.watch(page, tab);
  const replies: unknown[][] = [];
  // The function at the end plays the event's callback. Its arguments are kept as a list, so a
  // refusal shows up as [].
  const ask = (name: string, ...about: unknown[]) =>
    page.emit(name, { preventDefault() {} }, ...about, (...reply: unknown[]) =>
      replies.push(reply),
    );
  const login = (host: string, isProxy = false) =>
    ask(
      "login",
      { url: `https://${host}/`, isRequestForNavigation: true },
      { isProxy, host, port: 443 },
    );
  return {
    questions,
    tab,
    page,
    replies,
    ask,
    login,
    sites: () => questions.list().map(({ site }) => site),
  };
}

test("only the tab's own site, or the one it is going to, may ask for a password", () => {
  const { questions, page, replies, login, sites } = watchedTab();
  // The frame's site and the proxy are turned away before an id is drawn, so own.example still
  // becomes site_question_1.
  login("frame.example");
  login("own.example", true);
  login("own.example");
  assert.deepEqual(sites(), ["own.example:443"]);

  // Leaving the page declines its question.
  raise(page, "did-start-navigation", { url: "https://link.example/", isMainFrame: true });
  // A redirect is enough to make id.example the address that the tab is going to, so it may ask
  // before its page has arrived.
  raise(page, "will-redirect", { url: "https://id.example/", isMainFrame: true });
  login("id.example");
  assert.deepEqual(sites(), ["id.example:443"]);
  questions.answer("site_question_2", { username: "ann", password: "tea" });
  // The first answer ended this question, so the second finds nothing to settle and adds no reply.
  questions.answer("site_question_2", null);
  assert.deepEqual(replies, [[], ["ann", "tea"]]);
});

test("a certificate is sent only to the tab's own site, and only the one that the member chose", () => {
  const { questions, replies, ask, sites } = watchedTab();
  const offered = ["A", "B"].map((fingerprint) => ({ fingerprint }));
  for (const url of ["https://ad.example/", "https://own.example/", "own.example:443"]) {
    ask("select-client-certificate", url, offered);
  }
  assert.deepEqual(sites(), ["own.example", "own.example"]);
  questions.answer("site_question_1", { certificate: "B" });
  questions.answer("site_question_2", { certificate: "unknown" });
  assert.deepEqual(replies, [[], [offered[1]], []]);
});

test("after a Cancel a site asks again only once somebody loads it anew", () => {
  const { questions, tab, page, login, sites } = watchedTab();
  const load = (initiator?: object) =>
    raise(page, "did-start-navigation", {
      url: "https://own.example/",
      isMainFrame: true,
      initiator,
    });
  const asksAgain = () => {
    login("own.example");
    return sites().length > 0;
  };
  login("own.example");
  questions.answer("site_question_1", null);
  // An initiator means that a page started the navigation, which without a recent click or key
  // doesn't lift the Cancel.
  load({});
  assert.ok(!asksAgain());
  load();
  assert.ok(asksAgain());
  // The page moves on before the member can answer.
  load({});
  // Leaving the page settled its open question without a reply, which sets the same flag as a
  // Cancel.
  assert.ok(!asksAgain());
  tab.popups.input();
  load({});
  assert.ok(asksAgain());
});

test("a page that the agent left behind unseen can't ask the member, except after their wrong password", () => {
  const { questions, tab, replies, login, ask, sites } = watchedTab();
  login("own.example");
  tab.holder = "nobody";
  // A username and password also hand the tab to the member, so the site's next question gets
  // through although nobody held it.
  questions.answer("site_question_1", { username: "ann", password: "typo" });
  login("own.example");
  assert.deepEqual(sites(), ["own.example:443"]);

  questions.answer("site_question_2", { username: "ann", password: "tea" });
  tab.holder = "nobody";
  login("own.example");
  ask("select-client-certificate", "https://own.example/", [{ fingerprint: "A" }]);
  // The empty reply is the certificate's. A sign-in that is turned away calls nothing back.
  assert.deepEqual([sites(), replies.at(-1)], [[], []]);
});
