// The packaged app with everything joined: its pauses, its rest, and its start with much data.
import { globSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { launchApp, waitFor } from "desktop-stand-in";
import { membersDay } from "../app-tests/members-day.ts";
import { runApp, type TestApp } from "../app-tests/start-app.ts";
import type { Line } from "./lines.ts";
import { addChats } from "./many-chats.ts";
import { asRatioOfTimes, compare, timed } from "./measuring.ts";
import { makeFolder } from "./processes.ts";

const PROGRAMS = join(import.meta.dirname, "programs");
const PROBED = {
  NODE_OPTIONS: `--import=${pathToFileURL(join(PROGRAMS, "main-thread-probe.mjs"))}`,
};
const IDLE_MS = 60_000;
const CHATS_ARE_SHOWN = '!!document.querySelector(".chat-list .entry")';
const CHATS_WERE_READ =
  'performance.getEntriesByType("resource").some(({ name }) => name.includes("/sessions?"))';

type Reading = { cpuMs: number; megabytes: number; pauseMs: number };

async function readProbe(pid: number, output: () => Promise<string>): Promise<Reading> {
  const readings = async () => [...(await output()).matchAll(/^probe: (.*)\n/gm)];
  const earlier = (await readings()).length;
  process.kill(pid, "SIGUSR2");
  return JSON.parse(await waitFor("the probe", async () => (await readings())[earlier]?.[1]));
}

const probeApp = (app: TestApp) => readProbe(app.pid, () => readFile(app.outputFile, "utf8"));

/** A step that starts the app again reads as no pause: the new process isn't watched until its end. */
export async function measurePauses(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const env = { ...PROBED, WATCH_PAUSES: "1" };
  const app = await runApp(started, { packaged: true, signedIn: false, env });
  await probeApp(app);
  let longest = { value: 0, from: "" };
  for (const [name, step] of Object.entries(membersDay(app))) {
    await step();
    const { pauseMs } = await probeApp(app);
    if (pauseMs > longest.value) longest = { value: pauseMs, from: name };
  }
  const what = "the longest pause of the main thread during a member's day";
  return [{ what, against: "", ...longest, unit: "ms", aim: { atMost: 100 } }];
}

export async function measureRest(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const app = await runApp(started, { packaged: true, env: PROBED });
  await app.newChat();
  await app.ask("list the files");

  let output = "";
  const empty = launchApp({
    ...{ app: join(PROGRAMS, "empty-app.mjs"), resources: app.resources, packaged: true },
    ...{ home: join(app.home, "empty"), env: { ...process.env, ...PROBED }, headless: true },
    onOutput: (text) => (output += text),
  });
  started.defer(async () => void (await empty.stop()));
  const { pid } = await empty.loaded();

  const probeBoth = () => Promise.all([probeApp(app), readProbe(pid, async () => output)]);
  const before = await probeBoth();
  await wait(IDLE_MS);
  const [ours, theirs] = await probeBoth();
  const cpuMs = ours.cpuMs - before[0].cpuMs - (theirs.cpuMs - before[1].cpuMs);
  const what = "the main process idle for a minute with a chat open";
  const against = "an empty app on the same runtime";
  return [
    {
      what: `${what}: % of a core more`,
      against,
      value: (cpuMs / IDLE_MS) * 100,
      aim: { atMost: 1 },
    },
    {
      what: `${what}: memory more`,
      against,
      value: ours.megabytes - theirs.megabytes,
      unit: "MB",
      from: `${ours.megabytes.toFixed(0)} - ${theirs.megabytes.toFixed(0)}`,
      aim: { atMost: 100 },
    },
  ];
}

export async function measureFullStart(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const folder = started.use(await makeFolder());
  const full = await runApp(started, { packaged: true });
  const empty = await runApp(started, { packaged: true, args: ["--workspace", folder.path] });
  await full.ask("list the files");
  await fill(full);
  await empty.quit();

  /** Usable: the selected project's chats are listed, and a message can be typed. */
  async function timeStart(app: TestApp, isListed: string) {
    const ms = await timed(async () => {
      await app.restart();
      // Waiting for a locator would look too seldom.
      await app.page.waitForFunction(`${isListed} && !!document.querySelector("textarea")`);
      await app.page.getByRole("textbox", { name: "Message" }).fill("");
    });
    await app.quit();
    return ms;
  }
  const times = await compare(
    5,
    () => timeStart(full, CHATS_ARE_SHOWN),
    () => timeStart(empty, CHATS_WERE_READ),
  );
  return [
    {
      what: "a start with 50 projects, 200 skills, 200 tasks and 10000 chats",
      against: "a start with one empty project",
      ...asRatioOfTimes(times),
      aim: { atMost: 1.5 },
    },
  ];
}

/** Leaves the app closed. */
async function fill(app: TestApp) {
  const { selectedId, workspaces } = await app.invoke("workspaceBootstrap");
  for (let at = workspaces.length; at < 50; at++) {
    await app.invoke("workspaceCreate", {
      folderPath: join(app.home, "Projects", `project-${at}`),
    });
  }
  await app.invoke("workspaceSetSelected", selectedId!);
  await app.invoke("workspaceSetRuntimeActive", selectedId!);
  const skills = await app.invoke("resolveSkillRoot");
  for (let at = 0; at < 200; at++) {
    const name = `chore-${at}`;
    await mkdir(join(skills, name), { recursive: true });
    await writeFile(
      join(skills, name, "SKILL.md"),
      `---\nname: ${name}\ndescription: A chore\n---\nDo it.\n`,
    );
    await app.server("POST /scheduled-tasks", {
      ...{ name, prompt: "list the files", folder: selectedId },
      model: { providerID: "brivane", modelID: "any" },
      schedule: { kind: "daily", time: "03:00", timezone: "UTC" },
    });
  }
  await app.quit();
  addChats(globSync(join(app.userData, "**/opencode.db"))[0]!, app.project, 10_000);
}
