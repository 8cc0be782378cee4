/*
 * Runs the download rules of an agent's tab against a fake panel, from the web view's announcement
 * to the line that the agent reads. Most tests take a scene from downloadingTab, click, begin
 * downloads and then look at the chosen path, the refusal or the notices told. The click comes
 * first because it opens the time in which downloads are let through. A held clock moves past the
 * 30 seconds and the hour without waiting. The last two tests call the saving and PDF helpers
 * directly, without a panel.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import { fakePanel } from "../testing/fake-panel.ts";
import { pdfAsDownload } from "./pdf.ts";
import { saveDownload } from "./saving.ts";

const MB = 1024 * 1024;

/**
 * Sets up one agent's tab in the chat "chat" and the tools to drive it. The clock is held before
 * the panel exists, so that the times the panel notes come from it.
 */
async function downloadingTab(t: TestContext) {
  const moveClock = holdSteadyClock(t);
  const scene = await fakePanel(t);
  const { contents, tabId, view } = await scene.agentsTab("chat");

  // Announces a download as the session would and returns a record of what the panel did with it.
  // Emitting is synchronous, so the path and the refusal can be read as soon as this returns.
  // Leaving out the size gives 0, which stands for a download whose length the site didn't tell.
  function begin(name: string, megabytes = 0, page: object = contents) {
    const events = new EventEmitter();
    const download = {
      file: "",
      refused: false,
      cancelled: false,
      received: 0,
      receive(more: number) {
        download.received += more * MB;
        events.emit("updated");
      },
      complete: () => events.emit("done", {}, "completed"),
    };
    // The emitter itself becomes the item, because the panel listens for "updated" and "done" on
    // the item.
    const item = Object.assign(events, {
      getFilename: () => name,
      getURLChain: () => [`https://tea.example/${name}`],
      getTotalBytes: () => megabytes * MB,
      getReceivedBytes: () => download.received,
      setSavePath: (file: string) => (download.file = file),
      // Cancelling also ends the download, so that whoever waits for "done" is released.
      cancel() {
        download.cancelled = true;
        events.emit("done", {}, "cancelled");
      },
    });
    scene.partition.emit(
      "will-download",
      { preventDefault: () => (download.refused = true) },
      item,
      page,
    );
    return download;
  }
  // The line about an ended download is told in a promise callback, so one turn must pass before
  // the notices are taken.
  const told = () => nextTurn().then(() => scene.panel.takeNotices({ id: "chat", agent: "chat" }));
  return {
    ...scene,
    moveClock,
    tabId,
    contents,
    view,
    begin,
    told,
    click: () => scene.panel.inputForAgent(contents),
  };
}

test("downloads that nobody asked for are refused in one line, which starts anew once it was told", async (t) => {
  const { begin, click, told, tabId, moveClock } = await downloadingTab(t);
  click();
  // This download also uses up the one that a page may begin on its own, so the next ones depend
  // on the click alone.
  begin("asked.txt");
  // One millisecond past the 30 seconds in which a click still counts.
  moveClock(30_001);
  // Six refusals, one more than the five names a line holds, so the sixth shows only in the count
  // and as "…".
  for (const name of "abcdef") assert.ok(begin(name).refused);
  assert.deepEqual(await told(), [
    `Did not download 6 files (a, b, c, d, e, …): the page in browser tab ${tabId} began them on its own, with nothing clicked or pressed in the tab in the 30 seconds before. To download a file, click its link or button.`,
  ]);
  // The earlier line has been taken, so the count starts at one again and the wording returns to
  // the singular.
  begin("g");
  assert.match((await told()).join(), /^Did not download g: .* began it on/);
});

test("a click on a file that opens in a new tab waits until it is saved, and leaves the agent on its page", async (t) => {
  const { panel, begin, click, told, tabId, contents, view, views } = await downloadingTab(t);
  /** What comes first: the answer to the click, or the next turn. */
  async function clickOnFile() {
    click();
    const { createWindow } = view.page.onOpen({ url: "https://tea.example/prices.pdf" });
    (createWindow as (options: object) => void)({ webContents: {} });
    const settled = panel.downloadsSettled(contents).then(() => "answered");
    // If nothing holds the answer up, it settles before the next turn. A wait for the site polls
    // with a timer and so loses this race.
    return { settled, first: await Promise.race([settled, nextTurn("still coming")]) };
  }
  const { settled, first } = await clickOnFile();
  assert.equal(first, "still coming");
  // The file arrives in the tab that the click opened, which is the newest view, not in the tab
  // that was clicked.
  const { file, complete } = begin("prices.pdf", 1, views.at(-1)!.webContents);
  complete();
  await settled;
  const lines = (await told()).join("\n");
  assert.match(lines, new RegExp(`is a file .* current tab is ${tabId} again`));
  assert.ok(lines.includes(`Download saved: ${file}`));

  // The page asks something, which the agent must answer before the file can come.
  const events: EventEmitter = contents;
  // The dialog is open in the clicked tab, yet it also ends the wait for the tab opened from it.
  events.emit("-run-dialog", { dialogType: "confirm", messageText: "Newsletter?" }, () => {});
  assert.equal((await clickOnFile()).first, "answered");
});

test("two downloads of one name never share a file, and no name leaves the folder", async (t) => {
  const { begin, click, folder } = await downloadingTab(t);
  click();
  // The fake item writes nothing to disk, so the second name clashes with the path of a download
  // still running, and a difference in case doesn't set them apart. The third name loses its
  // folder part.
  const files = ["report.pdf", "Report.pdf", "../x"].map((name) => begin(name).file);
  assert.deepEqual(
    files,
    ["report.pdf", "Report (2).pdf", "x"].map((name) => join(folder, name)),
  );
});

test("a name that no disk can hold is cut for the file, and a long one for the agent", async (t) => {
  const { begin, click, told } = await downloadingTab(t);
  click();
  // File systems commonly allow 255 bytes for a name. The first stem has only 95 characters but
  // takes 285 bytes in UTF-8. The second makes 254 bytes with its ending and just fits, until "
  // (2)" brings it to 258.
  for (const stem of ["茶".repeat(95), "a".repeat(250)]) {
    for (const ending of [/[^)]\.pdf$/, / \(2\)\.pdf$/]) {
      const { file } = begin(`${stem}.pdf`);
      // Puts the file on the disk, so the same name in the next round must get a number.
      await writeFile(file, "");
      assert.match(file, ending);
    }
  }
  // One megabyte over the limit, so that a refusal quotes the name, which is cut after 200
  // characters.
  begin("c".repeat(100_000), 101);
  assert.match((await told()).join(), /^Did not download c{200}…: it is larger/);
});

test("after its chat has moved to another project, a tab saves where the agent may read now", async (t) => {
  const { panel, folder, begin, click } = await downloadingTab(t);
  const directory = join(folder, "moved");
  // A sub-agent's call in the same chat brings the new folder, and the tab that was already open
  // must follow it.
  await panel.openForAgent("https://tea.example/", { id: "chat", agent: "sub-agent", directory });
  click();
  assert.equal(begin("a.txt").file, join(directory, "a.txt"));
});

test("a file that the agent asked for is saved for it also after its turn, until the member asks for one", async (t) => {
  const { panel, ask, begin, click, folder, tabId } = await downloadingTab(t);
  ask("show", { x: 0, y: 0, width: 400, height: 300 }, tabId);
  click();
  panel.turnEnded("chat");
  assert.equal(begin("export.csv").file, join(folder, "export.csv"));
  ask("reload", tabId);
  // An empty path means that the panel didn't choose one, which leaves the download to the web
  // view's own save dialog.
  assert.equal(begin("own.csv").file, "");
});

test("a file whose address the member types into the agent's tab is left to them", async (t) => {
  const { ask, begin, tabId } = await downloadingTab(t);
  ask("navigate", "https://tea.example/a.txt", tabId);
  const { file, refused } = begin("a.txt");
  // Neither saved for the agent nor refused: the member's download simply goes on.
  assert.deepEqual([file, refused], ["", false]);
});

test("a tab's hourly room cuts a download without a size, which then counts for nothing", async (t) => {
  const { begin, click, told, moveClock } = await downloadingTab(t);
  click();
  assert.ok(begin("huge", 101).refused);
  // These two take 180 of the tab's 250 MB at minute 0.
  for (const name of ["one", "two"]) begin(name, 90).receive(90);
  moveClock(20 * 60_000);
  // The first click is 20 minutes old by now and would no longer let a download through.
  click();
  // 180 + 71 is 251 MB, one too many, which shows only as the bytes arrive. The first two leave
  // the count 60 minutes after they began, so 40 minutes remain.
  begin("three").receive(71);
  const [huge, three] = await told();
  assert.equal(huge, "Did not download huge: it is larger than 100 MB.");
  assert.match(
    three!,
    /^Did not download three: a browser tab saves at most 250 MB .* again in 40 minutes/,
  );
  // The cut download isn't counted, so exactly 70 MB are free: the first fills them and the second
  // finds none.
  assert.deepEqual([begin("fits", 70).refused, begin("over", 1).refused], [false, true]);
  moveClock(40 * 60_000);
  click();
  // After the full hour the 180 MB are gone from the count. The 70 MB from minute 20 still count,
  // and 70 + 100 stays below 250.
  assert.ok(!begin("later", 100).refused);
});

test("a chat saves a hundred files in an hour", async (t) => {
  const { begin, click, told } = await downloadingTab(t);
  click();
  // The count runs from 0 to 100, which makes 101 downloads, so the last one is over the limit.
  for (let count = 0; count <= 100; count += 1) begin(`file-${count}`);
  assert.match(
    (await told()).join("\n"),
    /^Did not download file-100: a chat saves at most 100 downloads/,
  );
});

test("sign-out cancels a download, also one whose tab has closed, and tells nobody", async (t) => {
  const { panel, ask, begin, click, told, tabId } = await downloadingTab(t);
  click();
  const download = begin("slow");
  // The closed tab can no longer lead to its download, so sign-out must find it in the list of
  // running ones.
  ask("closeTab", tabId);
  await panel.endSession();
  // Sign-out empties that list before it cancels, and an ended download that isn't in the list
  // tells no line.
  assert.deepEqual([download.cancelled, await told()], [true, []]);
});

test("an interrupted download names the full disk, when the file can't have fitted", async (t) => {
  // Saving waits a while before it gives up on a download that could be resumed, and the mocked
  // timer skips that wait.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  /** The web view says "updated" where the download could be resumed. */
  function interrupted(bytes: number, event = "done") {
    const item = Object.assign(new EventEmitter(), {
      getFilename: () => "a",
      getTotalBytes: () => bytes,
      getReceivedBytes: () => 0,
      setSavePath() {},
      cancel: () => item.emit("done", {}, "cancelled"),
    });
    const hour = { tabId: "tab", ofTab: [], ofChat: [] };
    const ended = saveDownload(item as never, join(tmpdir(), "a"), hour);
    // This must come after saveDownload has been called, since an event emitted before it listens
    // would be lost.
    item.emit(event, {}, "interrupted");
    t.mock.timers.tick(5000);
    return ended;
  }
  const line = "Did not download a: it was interrupted.";
  // One byte fits on practically any disk, so the line doesn't blame the disk, whether the
  // download ended or only stalled.
  assert.deepEqual([await interrupted(1), await interrupted(1, "updated")], [line, line]);
  // 2 ** 60 bytes are over a million terabytes, more than a disk has free.
  assert.match(await interrupted(2 ** 60), /it was interrupted\. The disk is full\./);
});

test("a PDF for display becomes a download under the site's file name", () => {
  // Header names and types may come in any case, with spaces around them and parameters after a
  // semicolon.
  const pdf = { "CONTENT-TYPE": [" Application/PDF; q=1"] };
  const inline = { ...pdf, "content-disposition": [' Inline; filename="a.pdf"'] };
  assert.deepEqual(pdfAsDownload(inline), {
    ...pdf,
    "content-disposition": ['attachment; filename="a.pdf"'],
  });
  // The type must match as a whole, not just by its beginning. Undefined means that the response
  // stays as it is.
  assert.equal(pdfAsDownload({ "content-type": ["application/pdfx"] }), undefined);
});
