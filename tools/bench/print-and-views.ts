// A print through the server's route beside the same Chromium printing the file, and what fifty
// prints and fifty artifact views leave behind.
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { ArtifactOpenAnswer } from "@ombrelay/types/desktop/artifact-views";
import { launchViewerBrowser } from "../../stand-ins/desktop/src/testing/viewer-browser.ts";
import { connect } from "../app-tests/connect.ts";
import { createMember } from "../app-tests/member.ts";
import { readOptions } from "../start/options.ts";
import { signInMember } from "../start/sign-in.ts";
import { startStandIns } from "../start/stand-ins.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare, timed } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

const TIMES = 50;
/** Longer than the grace that a closed view's processes get. */
const SETTLE_MS = 3000;

type App = Awaited<ReturnType<typeof startSignedIn>>;

export async function measurePrintAndViews(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const app = await startSignedIn(started);
  const html = join(app.project, "letter", "letter.html");
  await mkdir(join(app.project, "letter"));
  await writeFile(html, `<!doctype html><h1>Letter</h1>${"<p>The harvest was good.".repeat(20)}`);
  // Has to come before the first print, since the route is given the chat and one of its messages.
  const chat = await startChat(app);
  const speed = await measurePrint(html, () => app.server("POST /app/print", { html, chat }));

  const examples = await (await fetch(`${app.cloud.page}examples`)).text();
  // The first published artifact that the examples page links to: "/a/abc-1" gives "abc-1".
  const id = /\/a\/([\w-]+)/.exec(examples)?.[1];
  // Counted after the speed measurement, so that whatever its ten prints through the route leave
  // behind belongs to the starting point and not to the result.
  const before = await countHeld(app);
  for (let count = 0; count < TIMES; count++) {
    // Through the tool, which is what removes a job's folder.
    const printed = await app.ask('call pdf with {"html": "letter/letter.html"}');
    const opened = await app.callBridge<ArtifactOpenAnswer>("publishedArtifacts.open", { id });
    // A print or view that failed might leave nothing behind and make the counts look good, so
    // either failure ends the measurement.
    if (!printed.includes("Made the PDF")) throw new Error(`A print failed: ${printed}`);
    if (!opened.ok) throw new Error(`A view didn't open: ${opened.code}`);
    await app.callBridge("publishedArtifacts.close", id);
  }
  // The growth since the first count: 3 renderers before and 5 after give 2, which misses the aim
  // of 0.
  const left = Object.entries(await countHeld(app)).map(([kind, count]) => ({
    what: `${kind} left after ${TIMES} prints and ${TIMES} views`,
    against: "",
    value: count - before[kind]!,
    aim: { atMost: 0 },
  }));
  return [speed, ...left];
}

/**
 * The browser is launched once, outside the clock. A direct print pays for a new page, loading the
 * file, the PDF and closing the page, which `await using` does before the timed function settles.
 */
async function measurePrint(html: string, print: () => Promise<unknown>): Promise<Line> {
  await using browser = await launchViewerBrowser();
  async function printDirectly() {
    await using page = await browser.newPage();
    await page.goto(pathToFileURL(html).href);
    await page.pdf({ format: "A4", printBackground: true, tagged: true, outline: true });
  }
  const times = await compare(
    9,
    () => timed(print),
    () => timed(printDirectly),
  );
  return {
    what: "a one-page print through the route",
    against: "Chromium, in a new page",
    ...asRatioOfTimes(times),
    aim: { atMost: 3 },
  };
}

async function countHeld(app: App): Promise<Record<string, number>> {
  // The wait is part of the count, so the state before and the state after both get the same time
  // to settle.
  await wait(SETTLE_MS);
  // The process list belongs to the browser as a whole; a page's own debugging session doesn't
  // offer it.
  const debugging = await app.context.browser()!.newBrowserCDPSession();
  const { processInfo } = await debugging.send("SystemInfo.getProcessInfo");
  return {
    "renderer processes": processInfo.filter(({ type }) => type === "renderer").length,
    "windows and pages": (await app.control.windows()).length + (await app.control.pages()).length,
    "job folders": (await readdir(join(app.userData, "print-jobs"))).length,
  };
}

/** The route takes the agent's rules from a message that the agent wrote. */
async function startChat(app: App) {
  // The greeting is there to make the agent answer, which leaves a message of its own at the end
  // of the session.
  await app.newChat();
  await app.ask("hello");
  // The window's address supplies both ids: "/workspace/w1/session/ses_1" gives "w1" and "ses_1".
  // The query, if there is one, is cut off.
  const [, project, id] = /workspace\/([^/]+)\/session\/([^/?]+)/.exec(app.page.url()) ?? [];
  const messages = await app.server<{ info: { id: string } }[]>(
    `GET /workspace/${project}/opencode/session/${id}/message`,
  );
  return { id, message: messages.at(-1)?.info.id };
}

async function startSignedIn(started: AsyncDisposableStack) {
  const { path } = started.use(await makeFolder());
  const options = readOptions(["--headless", "--json", "--signed-in", "--data", path], process.env);
  const standIns = await startStandIns(options);
  started.defer(standIns.stop);
  const launched = standIns.launch();
  started.defer(async () => void (await launched.stop()));
  // The page's build and the app's loading are awaited together; signing in and connecting both
  // need the report that loading gives.
  const [report] = await Promise.all([launched.loaded(), standIns.pageBuilt]);
  await signInMember(report);
  const connected = await connect(report);
  return {
    ...connected,
    ...createMember(() => connected.page),
    cloud: standIns.cloud,
    project: join(standIns.home, "Examples", "garden"),
  };
}
