// The packaged app with everything joined: its pauses and its rest.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { launchApp, waitFor } from "desktop-stand-in";
import { membersDay } from "../app-tests/members-day.ts";
import { runApp, type TestApp } from "../app-tests/start-app.ts";
import type { Line } from "./lines.ts";

const PROGRAMS = join(import.meta.dirname, "programs");
/** Has Node load the probe that `probeApp` reads. */
export const PROBE = `--import=${pathToFileURL(join(PROGRAMS, "main-thread-probe.mjs"))}`;
const PROBED = { NODE_OPTIONS: PROBE };
const IDLE_MS = 60_000;

/**
 * What one line of the probe holds. It comes from JSON.parse without a check, so the probe has to
 * write these same names.
 */
type Reading = { cpuMs: number; megabytes: number; pauseMs: number };

/**
 * Asks a running process for a reading with a signal, then waits for one more "probe: " line in
 * its output. Two readings of the same process must not overlap, or both would take the same line.
 */
async function readProbe(pid: number, output: () => Promise<string>): Promise<Reading> {
  // The pattern needs the line break at the end, so a line that is only half written isn't parsed.
  const readings = async () => [...(await output()).matchAll(/^probe: (.*)\n/gm)];
  // Counted before the signal. With three lines so far, the answer is the one at index 3; if it
  // were counted afterwards, the answer could be among the three and the wait would go on for
  // another.
  const earlier = (await readings()).length;
  process.kill(pid, "SIGUSR2");
  return JSON.parse(await waitFor("the probe", async () => (await readings())[earlier]?.[1]));
}

export const probeApp = (app: TestApp) =>
  readProbe(app.pid, () => readFile(app.outputFile, "utf8"));

/** A step that starts the app again reads as no pause: the new process isn't watched until its end. */
export async function measurePauses(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const env = { ...PROBED, WATCH_PAUSES: "1" };
  const app = await runApp(started, { packaged: true, signedIn: false, env });
  // This reading is dropped, so that pauses during the start aren't put down to the first step.
  await probeApp(app);
  let longest = { value: 0, from: "" };
  // The steps run one at a time in the order of the object's keys, so a later one can build on
  // what an earlier one left.
  for (const [name, step] of Object.entries(membersDay(app))) {
    await step();
    const { pauseMs } = await probeApp(app);
    // Of equal pauses the first stays. If no step has a pause above 0, the row shows 0 and no
    // name.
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
  // The yardstick has the same resources and the same probe, so the cost of the probe is on both
  // sides. Its home is a folder of its own.
  const empty = launchApp({
    ...{ app: join(PROGRAMS, "empty-app.mjs"), resources: app.resources, packaged: true },
    ...{ home: join(app.home, "empty"), env: { ...process.env, ...PROBED }, headless: true },
    onOutput: (text) => (output += text),
  });
  // Registered before the wait for loading, so the empty app is stopped even if it never loads.
  started.defer(async () => void (await empty.stop()));
  const { pid } = await empty.loaded();

  // Both are asked at the same moment, so that the two differences cover the same minute.
  const probeBoth = () => Promise.all([probeApp(app), readProbe(pid, async () => output)]);
  const before = await probeBoth();
  await wait(IDLE_MS);
  const [ours, theirs] = await probeBoth();
  // What each used during the minute, less what the empty app used. If ours goes from 1200 to 1700
  // ms and the empty one from 300 to 400, that is 400 ms, or 0.67% of a core.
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
