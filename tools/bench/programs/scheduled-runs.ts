// Measures the scheduled-task service in a process of its own, and sends the lines.
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { nextOccurrence, type Schedule } from "@ombrelay/types/schedule";
import { resolveServerConfig } from "ombrelay-server";
import { createWorkspaceOpencodeClient } from "../../../apps/server/src/core/engine-client/client.ts";
import { createWorkspaceResolver } from "../../../apps/server/src/core/workspaces/resolve.ts";
import { createPermissionAnswers } from "../../../apps/server/src/engine/proxy/permission-answers.ts";
import { createScheduledTasks } from "../../../apps/server/src/features/scheduled-tasks/service.ts";
import type { Line } from "../lines.ts";
import { compare, timed } from "../measuring.ts";

const [TASKS, RUNS] = [200, 1000];
const [folder = "", port] = process.argv.slice(2);
process.env["OMBRELAY_MACHINE_ROOT"] = join(folder, "machine");
process.env["OMBRELAY_CONTENT_ROOT"] = join(folder, "content");
process.once("disconnect", () => process.exit());
setFlagsFromString("--expose-gc");

const opencodeBaseUrl = `http://127.0.0.1:${port}`;
const config = await resolveServerConfig({ workspaces: [folder], opencodeBaseUrl });
const workspace = config.workspaces[0]!;
const client = createWorkspaceOpencodeClient(config, workspace);
/**
 * The service's clock stands still at this time, 12:30 in Oslo. The next full hour is 11:00 UTC,
 * so none of the tasks ever falls due and a run starts only through runNow.
 */
const now = Date.parse("2026-10-05T10:30Z");
/**
 * Holds the promise for the run in progress. The notify hook reads the variable when it is called,
 * so it resolves whichever promise runNow put here last.
 */
let ended = Promise.withResolvers<void>();
const service = createScheduledTasks({
  config,
  clock: () => now,
  permissions: createPermissionAnswers(async () => false),
  resolveWorkspace: createWorkspaceResolver(),
  createWorkspaceOpencodeClient,
  envKeys: async () => [],
  hooks: { notify: () => ended.resolve() },
});

const days = [0, 1, 2, 3, 4, 5, 6];
const schedule: Schedule = {
  kind: "hourly",
  minute: 0,
  days,
  from: 0,
  to: 23,
  timezone: "Europe/Oslo",
};
const model = { providerID: "brivane", modelID: "m" };
const create = () =>
  service.use((tasks) =>
    tasks.create({ name: "T", prompt: "Go", folder: workspace.id, model, schedule }),
  );
const { id } = await create();
// Counts from 1 because the task whose id is kept already exists: 1 + 199 makes 200.
for (let count = 1; count < TASKS; count += 1) await create();

async function runNow(): Promise<number> {
  // Replaced before the run starts, as the engine reports a chat idle right after its prompt and
  // the hook could otherwise resolve the old promise. The wait for the end isn't part of the
  // returned time; it only keeps runs from overlapping.
  ended = Promise.withResolvers();
  const ms = await timed(() => service.use((tasks) => tasks.runNow(id)));
  await ended.promise;
  return ms;
}

/**
 * The baseline for runNow: the engine calls alone, one after another. The engine writes a first
 * event as soon as a stream opens, so next() returns without a chat. Aborting in finally closes
 * that stream, which would otherwise be counted among those left open at the end.
 */
async function callDirectly(): Promise<number> {
  const closing = new AbortController();
  return await timed(async () => {
    await client.global.health();
    await client.event.subscribe(closing.signal).next();
    await client.app.agents();
    await client.session.create({ title: "T" });
    await client.session.promptAsync({ sessionID: "direct", parts: [], model });
  }).finally(() => closing.abort());
}

async function megabytesInUse(): Promise<number> {
  // Long enough for the time limits of the last engine calls to pass.
  await wait(11_000);
  // The flag set at the start exposes gc only to contexts created after it, hence the new context.
  // Collecting first leaves garbage out of the figure.
  runInNewContext("gc")();
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / 1024 / 1024;
}

const workOutDueTimes = () => Array.from({ length: TASKS }, () => nextOccurrence(schedule, now));
const look = await compare(
  20,
  () => timed(service.wake),
  () => timed(workOutDueTimes),
);
const start = await compare(100, runNow, callDirectly);
/**
 * Read after the compared runs, so that what the first runs load or cache isn't taken for growth.
 * A gain of 5 MB over 1000 runs would be about 5 KB a run.
 */
const before = await megabytesInUse();
for (let count = 0; count < RUNS; count += 1) await runNow();
const grown = (await megabytesInUse()) - before;

const ratioOf = ({ ratio, ours, theirs }: typeof look) => ({
  value: ratio,
  from: `${ours.toFixed(1)} : ${theirs.toFixed(1)} ms`,
});
// The stream count is asked of the engine while this list is built, after all runs and the last
// memory reading.
process.send?.([
  {
    what: `a look over ${TASKS} hourly tasks with nothing due`,
    against: "working out their due times",
    ...ratioOf(look),
    aim: { atMost: 0.1 },
  },
  {
    what: "Run now, until the engine has the prompt",
    against: "the same calls made directly",
    ...ratioOf(start),
    aim: { atMost: 2 },
  },
  {
    what: `memory gained over ${RUNS} runs`,
    against: "",
    value: grown,
    unit: "MB",
    aim: { atMost: 5 },
  },
  {
    what: "event streams open after them",
    against: "",
    value: Number((await client.call("GET", "/streams")).data),
    aim: { atMost: 0 },
  },
] satisfies Line[]);
