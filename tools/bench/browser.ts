// The browser's verbs in the built app, through the server's route, beside Playwright on the same
// Chromium and the same page.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { targetTriple } from "@ombrelay/foundation/build/target-triple";
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import { connectControl, launchApp, waitFor } from "desktop-stand-in";
import { launchViewerBrowser } from "../../stand-ins/desktop/src/testing/viewer-browser.ts";
import { createBrowserCaller } from "../app-tests/browser-caller.ts";
import { startSite } from "../app-tests/browser-site.ts";
import { installBuiltApp } from "./built-app.ts";
import type { Line } from "./lines.ts";
import { asRatioOfTimes, compare, timed } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

const ENGINE = join(import.meta.dirname, "../../stand-ins/engine/bin/opencode-stand-in.mjs");
/**
 * A file URL, because --import takes a module specifier, and a plain Windows path is not a valid
 * one.
 */
const PROBE = pathToFileURL(join(import.meta.dirname, "programs/heap-on-signal.mjs"));
const TABS = 100;

/**
 * Seven elements per task, so 140 tasks give 980 of the page's roughly one thousand.
 */
const task = (at: number) =>
  `<li><div><input type="checkbox" id="t${at}"><label for="t${at}">Task ${at}</label><span><a href="#${at}">Open</a></span><button></button></div></li>`;
/** About a thousand elements. */
const TASKS = `<title>Tasks</title><main><button onclick="this.value++">Count</button><ul>${Array.from({ length: 140 }, (_, at) => task(at)).join("")}</ul></main>`;

type Agent = ReturnType<typeof createBrowserCaller>;

export async function measureBrowser(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const url = started.adopt(await startSite(), (site) => site.stop()).page(TASKS);
  const { agent, memoryInUse, pagesAt } = await startBuiltApp(started);
  const lines = await measureVerbs(agent, url);

  // Closes the tab that the verbs left open, so the first memory reading is taken without it.
  await agent.act("close");
  const before = await memoryInUse();
  for (let count = 0; count < TABS; count += 1) {
    await agent.visit(url);
    await agent.text("snapshot");
    await agent.act("close");
  }
  // A page may outlast its close call, and would then count as growth.
  await waitFor("the last page to go", async () => (await pagesAt(url)) === 0);
  // Bytes become units of 2 ** 20: a rise from 60 to 66 such units gives 6, within the aim of 10.
  const value = ((await memoryInUse()) - before) / 2 ** 20;
  const what = `the shell's growth after ${TABS} tabs were opened, read and closed`;
  return [...lines, { what, against: "", value, unit: "MB", aim: { atMost: 10 } }];
}

/**
 * Both sides load the same page before the timing starts, so loading is in neither figure.
 */
async function measureVerbs(agent: Agent, url: string): Promise<Line[]> {
  await using browser = await launchViewerBrowser();
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await Promise.all([agent.visit(url), page.goto(url)]);
  // Looked up once, outside the timing, so our click is measured without the search for its
  // target.
  const uid = await agent.uid("Count");
  const theirSnapshot = () => page.ariaSnapshot({ mode: "ai" });

  const lines: Line[] = [];
  // Each row holds a name, our call, Playwright's call and the highest ratio allowed: 2 lets our
  // snapshot take twice as long as theirs.
  for (const [what, ours, theirs, atMost] of [
    ["a snapshot", () => agent.text("snapshot"), theirSnapshot, 2],
    ["a click", () => agent.text("click", { uid }), () => page.getByText("Count").click(), 4],
    ["a screenshot", () => agent.call("screenshot"), () => page.screenshot(), 1.5],
  ] as const) {
    const times = await compare(
      15,
      () => timed(ours),
      () => timed(theirs),
    );
    lines.push({
      what: `${what} in the browser`,
      against: "Playwright",
      ...asRatioOfTimes(times),
      aim: { atMost },
    });
  }
  // Compares length, not time: 700 against 1000 characters would give 0.7, within the aim of 0.8.
  const [ours, theirs] = [(await agent.text("snapshot")).length, (await theirSnapshot()).length];
  const size = { value: ours / theirs, from: `${ours} : ${theirs}`, aim: { atMost: 0.8 } };
  return [...lines, { what: "a snapshot's characters", against: "Playwright", ...size }];
}

/**
 * Installs and starts the app and registers its clean-up on the caller's stack, so the app lives
 * on after this function returns.
 */
async function startBuiltApp(started: AsyncDisposableStack) {
  const { path } = started.use(await makeFolder());
  const [resources, home] = [join(path, "resources"), join(path, "home")];
  const shell = await installBuiltApp(resources);
  // The app starts this script as its engine. exec replaces the shell, so signals reach the
  // engine's own process, and "$@" passes the arguments on unchanged.
  const engine = `#!/bin/sh\nexec "${process.execPath}" "${ENGINE}" "$@"\n`;
  await writeFile(join(resources, `opencode-${targetTriple(process.platform)}`), engine, {
    mode: 0o755,
  });

  let output = "";
  const launched = launchApp({
    app: shell,
    env: { ...process.env, NODE_OPTIONS: `--import=${PROBE}` },
    onOutput: (text) => (output += text),
    ...{ home, resources, packaged: true, headless: true },
  });
  // Registered after the folder, so it runs before the folder's removal.
  started.defer(async () => void (await launched.stop()));
  const { control: address, pid, userData } = await launched.loaded();
  const control = connectControl(address);
  const { pageId } = (await control.windows())[0]!.layers[0]!;
  const invoke = (command: string) =>
    control.evaluate(pageId, `${BRIDGE_GLOBAL}.invokeDesktop("${command}")`);
  await invoke("runtimeBootstrap");
  const server = (await invoke("ombrelayServerInfo")) as object;

  return {
    agent: createBrowserCaller(server, join(userData, "agent", "scratch"), "chat"),
    pagesAt: async (url: string) =>
      (await control.pages()).filter((page) => page.url === url).length,
    async memoryInUse() {
      // Emptied before the signal, or an earlier reading would match at once. The pattern also
      // wants the line's end, so a number that arrives in two pieces is not read half.
      output = "";
      process.kill(pid, "SIGUSR2");
      return Number(
        await waitFor("the app's memory", () => /memory in use: (\d+)\n/.exec(output)?.[1]),
      );
    },
  };
}
