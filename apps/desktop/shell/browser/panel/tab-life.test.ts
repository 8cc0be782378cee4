/*
 * Exercises who may use an agent's tab, who answers its page's alerts, and when the tab closes.
 * `agentsAtWork` sets up the real panel on mocked timers; the tests then act as agents that open
 * pages and end turns, and as the member who shows tabs and types. Each test is one running story,
 * so later assertions depend on the state that earlier calls left.
 */
import assert from "node:assert/strict";
import type { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { fakePanel } from "./testing/fake-panel.ts";

const BOX = { x: 0, y: 0, width: 400, height: 300 };

async function agentsAtWork(t: TestContext) {
  // Comes before the panel is built, so that the timeouts it sets are mocked too.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const scene = await fakePanel(t);
  const { panel, folder, views } = scene;
  const callerOf = (agent: string) => ({ id: "chat", agent, directory: folder });
  const open = async (agent: string) =>
    (await panel.openForAgent("https://tea.example/", callerOf(agent))).tab_id!;
  /** Who has answered an alert of the first tab's page, a second after it came. */
  function alertAnsweredBy() {
    let answeredBy = "nobody yet";
    // The fake runtime accepts at once, so true means that the alert reached the member, while a
    // refusal comes from the panel.
    const reply = (accept: boolean) => (answeredBy = accept ? "the member" : "the app");
    const events: EventEmitter = views[0]!.webContents;
    events.emit("-run-dialog", { dialogType: "alert", messageText: "Hi" }, reply);
    t.mock.timers.tick(1000);
    return answeredBy;
  }
  return { ...scene, callerOf, open, alertAnsweredBy };
}

test("a sub-agent works in its chat's tabs, but never replaces the page of an agent at work", async (t) => {
  const { panel, ask, callerOf, open } = await agentsAtWork(t);
  const mains = await open("chat");
  const [one, other] = await Promise.all([open("sub-1"), open("sub-2")]);
  assert.equal(new Set([mains, one, other]).size, 3);
  assert.equal(await open("chat"), mains);
  assert.deepEqual(new Set(ask("listTabs").map(({ chatId }) => chatId)), new Set(["chat"]));

  panel.turnEnded("sub-1");
  assert.equal(await open("sub-3"), one);
  panel.turnEnded("sub-2");
  // Asking for the current tab doesn't mark it as used, so it is still free for sub-5.
  assert.equal(panel.currentTabOf(callerOf("sub-4")), panel.tabContents(other));

  // The turn ends with a sub-agent that was cut off.
  assert.equal(await open("sub-5"), other);
  // Frees all of the chat's tabs, also those that sub-3 and sub-5 still had. The main agent then
  // gets the latest used, `other`, which from here on counts as its own.
  panel.turnEnded("chat");
  assert.equal(await open("chat"), other);

  // The main agent may go on in its page after the member's next message.
  panel.turnEnded("chat");
  // `mains` and `other` are both the main agent's now, which leaves a sub-agent only `one`.
  assert.equal(await open("sub-6"), one);
  panel.closeForAgent(panel.tabContents(one)!);
  assert.ok(![mains, other].includes(await open("sub-7")));
});

test("a page's alert is for whoever has its tab, and never for a member who didn't see it", async (t) => {
  const { panel, ask, views, callerOf, open, alertAnsweredBy } = await agentsAtWork(t);
  const tabId = await open("chat");
  const { webContents: page } = views[0]!;
  assert.equal(alertAnsweredBy(), "nobody yet");
  // No window has shown the tab, so it goes to nobody, and the alert still pending is refused
  // within the second.
  panel.turnEnded("chat");
  t.mock.timers.tick(1000);
  assert.equal(panel.dialogOf(page), undefined);
  assert.equal(alertAnsweredBy(), "the app");

  ask("show", BOX, tabId);
  assert.equal(alertAnsweredBy(), "the member");
  panel.useForAgent(page, callerOf("chat"));
  assert.equal(alertAnsweredBy(), "nobody yet");
  // Having been shown, the tab now goes to the member along with its pending alert, which needs no
  // tick to be accepted.
  panel.turnEnded("chat");
  assert.equal(panel.dialogOf(page), undefined);
});

test("a run's tabs end with it, and the member's own in its panel stay", async (t) => {
  const { panel, ask, membersTab, open } = await agentsAtWork(t);
  const own = membersTab("chat");
  await Promise.all([open("chat"), open("sub-agent")]);
  panel.closeAgentTabs("chat");
  assert.deepEqual(
    ask("listTabs").map(({ id }) => id),
    [own],
  );
});

test("a page in which the member has typed is neither replaced by the agent's next open nor closed to make room", async (t) => {
  const { panel, ask, views, callerOf, open } = await agentsAtWork(t);
  const typedIn = await open("chat");
  const { webContents: page } = views[0]!;
  const press = (key: string, held = {}) =>
    page.emit("before-input-event", {}, { type: "keyDown", key, ...held });
  // Showing the tab doesn't take it from an agent at work. The "a" thus falls within the agent's
  // turn, and the arrow and Ctrl+C after it enter no text, so the page may still be replaced.
  ask("show", BOX, typedIn);
  press("a");
  panel.turnEnded("chat");
  for (const [key, held] of [["ArrowDown"], ["c", { control: true }]] as const) press(key, held);
  assert.equal(await open("chat"), typedIn);

  panel.turnEnded("chat");
  press("Process");
  // With the typed-in tab, six opens would make seven tabs, one over the chat's limit. The open of
  // "5" therefore closes the oldest tab without typed text: the one that "chat" opened first in
  // this loop.
  for (const agent of ["chat", "1", "2", "3", "4", "5"]) {
    assert.notEqual(await open(agent), typedIn);
  }
  const listed = ask("listTabs").map(({ id }) => id);
  assert.deepEqual([listed.length, listed[0]], [6, typedIn]);

  // Perhaps they only signed in, which the site may know in that tab alone.
  panel.turnEnded("chat");
  panel.useForAgent(page, callerOf("chat"));
  const { message } = await panel.openForAgent("https://tea.example/", callerOf("chat"));
  assert.match(message!, new RegExp(`typed in browser tab ${typedIn}, .* web_navigate`));

  // The member has sent it.
  page.emit("did-navigate", {}, "https://tea.example/sent");
  // The agent also has the tab from its last open. Using this page again makes it the later of the
  // two, which the next open takes.
  panel.useForAgent(page, callerOf("chat"));
  assert.equal(await open("chat"), typedIn);
});

test("of the tabs that the agents of many chats have left, only the latest used stay open", async (t) => {
  const { panel, ask, agentsTab } = await agentsAtWork(t);
  const written = await agentsTab("written");
  panel.turnEnded("written");
  ask("show", BOX, written.tabId);
  written.contents.emit("before-input-event", {}, { type: "keyDown", key: "a" });
  // Neither shown nor in use any more, the tab is spared for its typed text.
  ask("hide", written.tabId);
  const shown = await agentsTab("shown");
  panel.turnEnded("shown");
  ask("show", BOX, shown.tabId);
  await agentsTab("at work");
  const left = [];
  // The limit of 20 is applied before a new tab is added: chat 21 finds 21 left tabs and closes
  // chat 0's, and chat 24 closes chat 3's. Chats 4 to 24 remain, which makes 21.
  for (let at = 0; at < 25; at += 1) {
    left.push((await agentsTab(`chat ${at}`)).tabId);
    panel.turnEnded(`chat ${at}`);
  }
  const open = ask("listTabs").map(({ chatId }) => chatId);
  assert.deepEqual(open.slice(0, 3), ["written", "shown", "at work"]);
  assert.equal(open.length, 3 + 21);
  assert.equal(open.at(-1), "chat 24");
  const [notice] = panel.takeNotices({ id: "chat 0", agent: "chat 0" });
  assert.match(notice!, new RegExp(`${left[0]} .*was closed: it had not been used for long`));
});
