// The packaged app after a year of daily use, beside one with little in it.
import { execFileSync } from "node:child_process";
import { dirname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { runApp, type TestApp } from "../app-tests/start-app.ts";
import { timeInPage } from "./in-page.ts";
import type { Line } from "./lines.ts";
import { addLongChat, titleOfLongChat } from "./many-chats.ts";
import { asRatioOfTimes, compare, median, timed } from "./measuring.ts";
import { makeFolder, startProgram } from "./processes.ts";
import { addLocalConnectors, addProjects, addYear, databaseOfChats, YEAR } from "./year-of-data.ts";

/**
 * This and the next ones are source text that is evaluated in the page, so they can use nothing of
 * this module.
 */
const CHATS_ARE_SHOWN = '!!document.querySelector(".chat-list .entry")';
const READS_OF_CHATS =
  'performance.getEntriesByType("resource").filter(({ name }) => name.includes("/sessions?"))';
/**
 * A project without chats has no entry to wait for, so there the request for the list is the sign
 * that it has been read.
 */
const CHATS_WERE_READ = `${READS_OF_CHATS}.length > 0`;
const [LONG, SHORT] = [2000, 20];
const REST_MS = 120_000;

export async function measureYear(): Promise<Line[]> {
  // Disposes in reverse order, so what is added first, the folder and the remote connector,
  // outlasts what is added later.
  await using started = new AsyncDisposableStack();
  const folder = started.use(await makeFolder());
  const { sent: remoteConnector } = started.use(await startProgram<string>("remote-connector"));
  const full = await runApp(started, { packaged: true, modelPauseMs: 0 });
  const empty = await runApp(started, { packaged: true, args: ["--workspace", folder.path] });
  await addYear(full, { remoteConnector });
  // Has to follow addYear, which leaves the app closed: the chats are written straight into its
  // database.
  for (const count of [LONG, SHORT]) addLongChat(databaseOfChats(full), full.project, count);
  // measureStart begins each round with a start, so both apps have to be closed before it.
  await empty.quit();

  const lines = [await measureStart(full, empty)];
  // measureStart leaves both apps closed, while the next two measurements need this one open.
  await full.restart();
  lines.push(await measureSearch(full), ...(await measureLongChat(full)));
  await full.quit();

  // Two rows whose app is left alone for two minutes share these.
  const compareUsage = await startUnusedProjects(started, empty);
  // The program for the idle hour and the wait run side by side, and both have to end.
  // compareUsage is called only after that, so the two apps have been left alone for at least 120
  // seconds.
  const [{ sent: pauseMs }] = await Promise.all([
    startProgram<number>("idle-hour", dirname(full.home)).then((program) => started.use(program)),
    wait(REST_MS),
  ]);
  return [
    ...lines,
    ...compareUsage(),
    {
      what: "the main thread's longest pause in an idle hour of that app",
      against: "",
      value: pauseMs,
      unit: "ms",
      aim: { atMost: 50 },
    },
  ];
}

async function measureStart(full: TestApp, empty: TestApp): Promise<Line> {
  /** Usable: the selected project's chats are listed, and a message can be typed. */
  async function timeStart(app: TestApp, isListed: string) {
    const ms = await timed(async () => {
      await app.restart();
      // Waiting for a locator would look too seldom.
      await app.page.waitForFunction(`${isListed} && !!document.querySelector("textarea")`);
      // Filling waits until the field can be edited, so the time includes that and not only the
      // field's appearance.
      await app.page.getByRole("textbox", { name: "Message" }).fill("");
    });
    // Outside the timing. It also keeps the two apps from running at once, as each is closed
    // before the other starts.
    await app.quit();
    return ms;
  }
  // Each side waits for its own sign: listed chats in the full app, and a finished request for
  // them in the empty one.
  const times = await compare(
    3,
    () => timeStart(full, CHATS_ARE_SHOWN),
    () => timeStart(empty, CHATS_WERE_READ),
  );
  const { projects, chats, tasks, runsOfEachTask } = YEAR;
  return {
    what: `a start with ${projects} projects, ${chats} chats and ${tasks * runsOfEachTask} scheduled runs`,
    against: "a start with one empty project",
    ...asRatioOfTimes(times),
    aim: { atMost: 1.5 },
  };
}

async function measureSearch({ page }: TestApp): Promise<Line> {
  const times: number[] = [];
  // The rounds look for "Chat 1250:" to "Chat 1259:", a different one each time, so that no round
  // finds the result of the one before.
  for (let round = 0; round < 10; round++) {
    // Only the selected project has so many, and its list on the page ends before that one.
    const word = `${YEAR.chats / 4 + round}:`;
    await page.getByRole("button", { name: "Search" }).click();
    const field = page.getByRole("textbox", { name: "Search chats and actions" });
    // All but the colon is filled in beforehand, so the time runs from the last keystroke to the
    // result.
    await field.fill(word.slice(0, -1));
    const found = `!!document.querySelector("dialog")?.textContent.includes("Chat ${word}")`;
    times.push(await timeInPage(page, () => field.press(":"), found));
    // Leaves the search, because the next round opens it anew with the button.
    await page.keyboard.press("Escape");
  }
  return {
    what: `finding one of ${YEAR.chats} chats by a word of its name`,
    against: "",
    value: median(times),
    unit: "ms",
    aim: { atMost: 100 },
  };
}

async function measureLongChat(app: TestApp): Promise<Line[]> {
  // While an answer is still being written this finds nothing, and the "?." in the conditions
  // built on it makes them false, so the waiting goes on.
  const isIdle = `document.querySelector('[role="log"][data-state="idle"]')`;

  async function open(count: number) {
    // Leaves the chat that the last round opened. If it were still showing, the condition below
    // would hold before the click.
    await app.newChat();
    // Messages count from 0, so the last of 2,000 is "Message 1999:".
    const last = `${isIdle}?.textContent.includes("Message ${count - 1}:")`;
    return timeInPage(app.page, () => app.button(titleOfLongChat(count)).click(), last);
  }
  async function send(count: number) {
    // The time of this opening is dropped; only the one from Enter to the answer is returned.
    await open(count);
    const messages = await app.conversation().getByRole("article").count();
    const field = app.page.getByRole("textbox", { name: "Message" });
    await field.fill("hello");
    // The sent message adds one article, so only a further one shows that an answer has come: with
    // 20 on the page it waits for 22.
    const answered = `${isIdle}?.querySelectorAll("article").length > ${messages + 1}`;
    return timeInPage(app.page, () => field.press("Enter"), answered);
  }

  const lines: Line[] = [];
  for (const [what, take, rounds] of [
    [`opening a chat of ${LONG} messages`, open, 15],
    ["the next message in it", send, 9],
  ] as const) {
    // Both sides are the same app and the same action, so the ratio shows what the length of the
    // chat costs.
    const times = await compare(
      rounds,
      () => take(LONG),
      () => take(SHORT),
    );
    const against = `a chat of ${SHORT} messages`;
    lines.push({ what, against, ...asRatioOfTimes(times), aim: { atMost: 2 } });
  }
  return lines;
}

/** Connectors run only where somebody works. Returns a function that compares what the apps use. */
async function startUnusedProjects(
  started: AsyncDisposableStack,
  one: TestApp,
): Promise<() => Line[]> {
  // A third app, apart from the one with a year of data: it differs from the other by its number
  // of projects, not by chats or tasks.
  const many = await runApp(started, { packaged: true });
  await one.restart();
  const projects = 22;
  await addProjects(many, projects);
  for (const app of [many, one]) {
    await addLocalConnectors(app);
    // The first start after a project was added still asks its engine for the chats.
    await app.restart();
    // Each project's chats are asked for once, so that many requests show that this start has done
    // its asking. Restarting sooner could leave some of it to the start that is measured.
    const count = (await app.invoke("workspaceBootstrap")).workspaces.length;
    await app.page.waitForFunction(`${READS_OF_CHATS}.length >= ${count}`);
    // The two minutes are counted from this start, which finds the chats read already.
    await app.restart();
  }
  const line = { against: "with one project", aim: { atMost: 1.1 } };
  const when = `two minutes after a start with ${projects} projects and ${YEAR.localConnectors} connectors`;
  // The processes are looked at only when this is called, so the caller has to let the time pass
  // first.
  return () => {
    const [ours, theirs] = [usageOf(many.pid), usageOf(one.pid)];
    return [
      {
        ...line,
        what: `processes ${when}`,
        value: ours.processes / theirs.processes,
        from: `${ours.processes} : ${theirs.processes}`,
      },
      {
        ...line,
        what: `memory ${when}`,
        value: ours.megabytes / theirs.megabytes,
        from: `${ours.megabytes.toFixed(0)} : ${theirs.megabytes.toFixed(0)} MB`,
      },
    ];
  };
}

/** Of a process and all that it started. */
function usageOf(pid: number) {
  // The "=" after each name leaves out the header, so every line is three numbers: process, parent
  // and resident memory in kilobytes.
  const table = execFileSync("ps", ["-axo", "pid=,ppid=,rss="], { encoding: "utf8" });
  const all = table
    .trim()
    .split("\n")
    .map((line) => line.trim().split(/\s+/).map(Number) as [number, number, number]);
  const own = new Set([pid]);
  // A process may be listed before the one that started it.
  for (let known = 0; known < own.size; ) {
    // A pass that adds nothing ends the loop. If 30, started by 20, is listed before 20, started
    // by 10, then from 10 the first pass adds 20, the second adds 30 and the third finds no more.
    known = own.size;
    for (const [id, parent] of all) if (own.has(parent)) own.add(id);
  }
  // If the process has ended it isn't in the table: it still counts as one, with no memory. Memory
  // that processes share is counted in each of them.
  const kilobytes = all.filter(([id]) => own.has(id)).reduce((sum, [, , rss]) => sum + rss, 0);
  return { processes: own.size, megabytes: kilobytes / 1024 };
}
