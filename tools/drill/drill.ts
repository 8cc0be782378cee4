// `npm run drill` keeps first the server and then the whole app busy, and injects one failure after
// another. After each, it checks that the work goes on and nothing is lost. `--of disks` starts the app
// again and again instead, each time with something odd on its disk.
import { setTimeout as pause } from "node:timers/promises";
import { parseArgs } from "node:util";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { isApart, moveApart } from "./apart.ts";
import { APP } from "./app/checks.ts";
import { type Chance, createChance } from "./chance.ts";
import { SERVER } from "./checks.ts";
import { drillDisks } from "./disks/disks.ts";
import type { Busy, Subject, Trouble } from "./subject.ts";

const HELP = `npm run drill [-- OPTIONS]

  --minutes NUMBER   how long each of the two is drilled; without it, until it has met every trouble
  --of server|app    drills only that one
  --of disks         starts a much used app with one file or folder damaged, closed or gone
  --starts NUMBER    how often it does that (200)
  --made NUMBER      leaves out so many of them, which an earlier run with the same seed has made
  --seed NUMBER      repeats the run that printed it
  --only WORDS       takes only the troubles whose names hold these words`;

const MOST_MINUTES = 600;
const TROUBLE_LIMIT_MS = 5 * 60_000;
const END_LIMIT_MS = 15_000;

const { values } = parseArgs({
  options: {
    minutes: { type: "string" },
    seed: { type: "string", default: `${Math.floor(Math.random() * 1e6)}` },
    of: { type: "string" },
    starts: { type: "string", default: "200" },
    made: { type: "string", default: "0" },
    only: { type: "string", default: "" },
    help: { type: "boolean", short: "h", default: false },
  },
});
const { seed, only } = values;
const ofDisks = values.of === "disks";
const minutes = values.minutes === undefined ? undefined : Number(values.minutes);
const isFitTime = minutes === undefined || (minutes > 0 && minutes <= MOST_MINUTES);
const [ofServer, ofApp] = ["server", "app"].map((name) => (values.of ?? name) === name);
const asked = [...(ofServer ? SERVER.troubles : []), ...(ofApp ? APP.troubles : [])];
const hasTroubles = ofDisks || asked.some(({ name }) => name.includes(only));
if (values.help || !isFitTime || !hasTroubles) {
  console.log(HELP);
  process.exit(values.help ? 0 : 1);
}
if (ofDisks && process.getuid?.() === 0) {
  console.log("No file is closed to root. Run this as an ordinary user.");
  process.exit(1);
}
// In namespaces of its own, a user is root there, to whom none of their files is closed.
if (!ofDisks) moveApart();

const began = Date.now();
const parts = new AsyncDisposableStack();
const found = new Set<string>();
let isEnding = false;

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => end(130));
try {
  say(`seed ${seed}${isApart() ? ", with no network but its own" : ""}`);
  if (ofServer) await drill("server", SERVER);
  if (ofApp) await drill("app", APP);
  if (ofDisks) {
    const chance = createChance(seed);
    await drillDisks({
      parts,
      chance,
      only,
      starts: Number(values.starts),
      made: Number(values.made),
      report: reportLine,
      say,
    });
  }
  say(`${found.size > 0 ? `${found.size} FOUND` : "nothing found"}, seed ${seed}`);
  await end(found.size > 0 ? 1 : 0);
} catch (error) {
  if (!isEnding) console.error(error);
  await end(1);
}

async function end(code: number): Promise<void> {
  if (isEnding) return;
  isEnding = true;
  setTimeout(() => process.exit(code), END_LIMIT_MS);
  await parts.disposeAsync().catch(console.error);
  process.exit(code);
}

function say(line: string): void {
  if (!isEnding) console.log(`${((Date.now() - began) / 1000).toFixed(1).padStart(6)} s  ${line}`);
}

function reportLine(line: string): void {
  if (!found.has(line)) say(`FOUND  ${line}`);
  found.add(line);
}

async function drill<Scene extends Busy>(name: string, subject: Subject<Scene>) {
  const troubles = subject.troubles.filter((trouble) => trouble.name.includes(only));
  if (troubles.length === 0) return;
  const chance = createChance(seed);
  let current: Trouble<Scene> | undefined;

  const report = (what: string) => reportLine(`${current?.name ?? "nothing is wrong"}: ${what}`);

  await using own = parts.use(new AsyncDisposableStack());
  const scene = await subject.open({
    parts: own,
    chance,
    report,
    onFailedWrite(store, error) {
      if (!current || current.isHarmless) report(`${store.name}: ${error}`);
    },
  });
  say(`the ${name} keeps everything on ${scene.disk?.kind ?? "the usual disk"}`);
  const possible = troubles.filter(({ isPossible }) => isPossible?.(scene) ?? true);
  for (const { name } of troubles.filter((one) => !possible.includes(one))) {
    say(`not possible here: ${name}`);
  }

  /** While the clients rest, so that nothing changes meanwhile. */
  async function checkAll() {
    const goOn = await scene.clients.rest();
    try {
      for (const check of subject.checks) (await check(scene)).forEach(report);
    } finally {
      goOn();
    }
  }

  async function meet(trouble: Trouble<Scene>, chance: Chance) {
    const amiss = await trouble.run(scene, chance);
    if (Array.isArray(amiss)) amiss.forEach(report);
    const megabytes = await subject.megabytes(scene);
    const overAt = Date.now();
    await subject.recover(scene);
    say(`${trouble.name}: works after ${Date.now() - overAt} ms, ${megabytes.toFixed()} MB`);
    await checkAll();
  }

  await pause(2000);
  await checkAll();
  let left: Trouble<Scene>[] = [];
  let met = 0;
  const last = minutes && Date.now() + minutes * 60_000;
  for (; last ? Date.now() < last : met < possible.length; met += 1) {
    // Every trouble comes once before any comes again.
    if (left.length === 0) left = chance.shuffled(possible);
    await pause(chance.between(0, 2000));
    current = left.pop();
    if (!current) break;
    const meeting = meet(current, chance.branch(`trouble ${met}`)).catch((error) =>
      report(error instanceof Error ? `${error.stack}` : `${error}`),
    );
    const isOver = await firstOf(
      meeting.then(() => true),
      { ms: TROUBLE_LIMIT_MS },
    );
    // It may still go on, so no later trouble could be judged.
    if (!isOver) return report("it never ended");
    current = undefined;
  }
  if (met < possible.length) for (const { name } of left) say(`no time was left for: ${name}`);
  if (subject.summary) say(await subject.summary(scene));
  const { answered, failed, events } = scene.clients.counts;
  say(`${met} troubles, ${answered} writes answered, ${failed} failed, ${events} events followed`);
}
