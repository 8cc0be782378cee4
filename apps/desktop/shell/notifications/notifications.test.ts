import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createScheduledTaskNotifications } from "./notifications.ts";

const run = { runId: "r", taskId: "t 1", taskName: "Report", workspaceId: "w", sessionId: "s" };

async function desktop(
  t: TestContext,
  { isSupported = true, isFocused = false, chatInFront = "", isClicked = true } = {},
) {
  const savedNoticeFile = join(await temporaryFolder(t), "shown");
  /** Every notification is clicked as it is shown, unless the test says otherwise. */
  const seen: string[] = [];
  class Notification extends EventEmitter {
    static isSupported = () => isSupported;
    show: () => void;
    constructor({ title, body }: { title: string; body: string }) {
      super();
      // `push` returns the new length, which is never 0, so the click follows whenever `isClicked`
      // is set. The text is thus logged before the link.
      this.show = () => seen.push(`${title}: ${body}`) && isClicked && this.emit("click");
    }
    close = () => void seen.push("closed");
  }
  // An object rather than a value, so that a test can bring another chat to the front later.
  const inFront = { chat: chatInFront };
  const notifications = createScheduledTaskNotifications({
    Notification,
    scheme: "app",
    savedNoticeFile,
    isWindowFocused: () => isFocused,
    isChatInFront: (chat) => chat === inFront.chat,
    // An async function runs at once up to its first await, so the link is in `seen` before `show`
    // returns.
    openFromNotification: async (link, chat) => void seen.push(`${link} in ${chat}`),
  });
  return { ...notifications, seen, savedNoticeFile, inFront };
}

// The completed run leaves no trace, as the window has the focus. The failed one without a chat
// links to its task alone, "t 1" being written as "t+1". German has no texts here and gets the
// English ones.
test("a run's notification is in the member's language, and leads to its chat or else its task", async (t) => {
  const { notify, seen } = await desktop(t, { isFocused: true });
  notify({ ...run, status: "completed" });
  notify({ ...run, status: "failed", locale: "sv", sessionId: null });
  notify({ ...run, status: "needs_permission", locale: "de" });
  // `needsPerson` changes only the body, to that of a completed run; the title still says that the
  // run needs the member.
  notify({ ...run, status: "needs_permission", needsPerson: true });
  assert.deepEqual(seen, [
    "Report misslyckades: Öppna uppgiften för att se vad som gick fel.",
    "app://scheduled-run?task=t+1 in undefined",
    "Report needs you: Open the chat to allow what it asked for.",
    "app://scheduled-run?task=t+1&workspace=w&session=s in s",
    "Report needs you: Open the chat to see the result.",
    "app://scheduled-run?task=t+1&workspace=w&session=s in s",
  ]);
});

// The note has no link, so its click logs nothing and one entry means one note. Where
// notifications aren't supported, the file must stay absent, or the note would never be shown
// later.
test("the note about notifications is shown once, and isn't used up where none can be shown", async (t) => {
  for (const isSupported of [true, false]) {
    const { saved, seen, savedNoticeFile } = await desktop(t, { isSupported });
    saved({});
    saved({});
    assert.deepEqual(
      [seen.length, existsSync(savedNoticeFile)],
      [Number(isSupported), isSupported],
    );
  }
});

test("only a whole notice of a waiting chat is shown", async (t) => {
  const { waitingChat, seen } = await desktop(t);
  const notice = { title: "Tea", body: "Waits", workspaceId: "w", sessionId: "s&x" };
  // An empty field, a number as id, a bare string and null are dropped without an error; only the
  // last notice is whole.
  for (const sent of [{ ...notice, body: "" }, { ...notice, sessionId: 1 }, "Tea", null, notice])
    waitingChat(sent);
  assert.deepEqual(seen, ["Tea: Waits", "app://waiting-chat?workspace=w&session=s%26x in s&x"]);
});

test("a chat's wait is told once, however many windows ask, and not to a member who has the chat before them", async (t) => {
  const { waitingChat, seen } = await desktop(t, { chatInFront: "seen" });
  // All five calls fall within the two seconds in which a chat's repeated notice is ignored.
  for (const sessionId of ["a", "b", "a", "b", "seen"])
    waitingChat({ title: sessionId, body: "Waits", workspaceId: "w", sessionId });
  assert.deepEqual(
    seen.filter((text) => text.endsWith(": Waits")),
    ["a: Waits", "b: Waits"],
  );
});

test("a chat's notifications go once the member has it before them, and no other's", async (t) => {
  const { waitingChat, notify, closeSeen, seen, inFront } = await desktop(t, { isClicked: false });
  waitingChat({ title: "Tea", body: "Waits", workspaceId: "w", sessionId: "tea" });
  // This one is about no chat, so bringing a chat to the front never closes it.
  notify({ ...run, status: "failed", sessionId: null });
  const closed = () => seen.filter((text) => text === "closed").length;
  // The second "tea" still expects 1: a closed notification is no longer held and isn't closed
  // twice.
  for (const [chat, expected] of [
    ["", 0],
    ["other", 0],
    ["tea", 1],
    ["tea", 1],
  ] as const) {
    inFront.chat = chat;
    closeSeen();
    assert.equal(closed(), expected, chat);
  }
});

test("the notifications that a member left unread go with the member", async (t) => {
  const { notify, closeAll, seen } = await desktop(t, { isClicked: false });
  notify({ ...run, status: "failed" });
  closeAll();
  // The second call finds nothing held, so there is a single "closed" after the shown text.
  closeAll();
  assert.deepEqual(seen.slice(1), ["closed"]);
});

test("of a year's unread notifications only the newest hundred are kept", async (t) => {
  const { notify, seen } = await desktop(t, { isClicked: false });
  // The 101st and the 102nd each push out the oldest one held, which makes two closed.
  for (let shown = 0; shown < 102; shown += 1) notify({ ...run, status: "completed" });
  assert.equal(seen.filter((text) => text === "closed").length, 2);
});
