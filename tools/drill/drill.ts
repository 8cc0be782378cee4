// `npm run drill` keeps a server busy and injects one failure after another. After each, it checks
// that the server works again and has lost nothing.
import { setTimeout as pause } from "node:timers/promises";
import { parseArgs } from "node:util";
import { isApart, moveApart } from "./apart.ts";
import { type Chance, createChance } from "./chance.ts";
import { checkAll, megabytesOf, recover } from "./checks.ts";
import { openScene, type Scene } from "./scene.ts";
import { TROUBLES, type Trouble } from "./troubles.ts";

const HELP = `npm run drill [-- OPTIONS]

  --minutes NUMBER   how long it runs (4)
  --seed NUMBER      repeats the run that printed it
  --only WORDS       takes only the troubles whose names hold these words`;

const MOST_MINUTES = 600;
const END_LIMIT_MS = 15_000;

const { values } = parseArgs({
  options: {
    minutes: { type: "string", default: "4" },
    seed: { type: "string", default: `${Math.floor(Math.random() * 1e6)}` },
    only: { type: "string", default: "" },
    help: { type: "boolean", short: "h", default: false },
  },
});
const { seed, only } = values;
const minutes = Number(values.minutes);
const troubles = TROUBLES.filter(({ name }) => name.includes(only));
if (values.help || !(minutes > 0 && minutes <= MOST_MINUTES) || troubles.length === 0) {
  console.log(HELP);
  process.exit(values.help ? 0 : 1);
}
moveApart();

const began = Date.now();
const parts = new AsyncDisposableStack();
const found = new Set<string>();
let current: Trouble | undefined;
let isEnding = false;

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => end(130));
try {
  await drill();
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

function report(what: string): void {
  const line = `${current?.name ?? "nothing is wrong"}: ${what}`;
  if (!found.has(line)) say(`FOUND  ${line}`);
  found.add(line);
}

async function drill(): Promise<void> {
  say(`seed ${seed}${isApart() ? ", with no network but its own" : ""}`);
  const chance = createChance(seed);
  const scene = await openScene({
    parts,
    chance,
    onUnaskedEnd: () => report("the server ended by itself"),
    onFailedWrite(store, error) {
      if (!current || current.isHarmless) report(`${store.name}: ${error}`);
    },
  });
  say(`the server keeps everything on ${scene.disk?.kind ?? "the usual disk"}`);
  const possible = troubles.filter(({ isPossible }) => isPossible?.(scene) ?? true);
  for (const { name } of troubles.filter((one) => !possible.includes(one))) {
    say(`not possible here: ${name}`);
  }
  await pause(2000);
  await check(scene);

  let left: Trouble[] = [];
  let met = 0;
  for (const last = began + minutes * 60_000; Date.now() < last; met += 1) {
    if (left.length === 0) left = chance.shuffled(possible);
    await pause(chance.between(0, 2000));
    current = left.pop();
    if (!current) break;
    await meet(scene, current, chance.branch(`trouble ${met}`));
    current = undefined;
  }
  const { answered, failed, events } = scene.clients.counts;
  say(`${met} troubles, ${answered} writes answered, ${failed} failed, ${events} events followed`);
  say(`${found.size > 0 ? `${found.size} FOUND` : "nothing found"}, seed ${seed}`);
}

async function meet(scene: Scene, trouble: Trouble, chance: Chance) {
  try {
    const amiss = await trouble.run(scene, chance);
    if (Array.isArray(amiss)) amiss.forEach(report);
    const megabytes = await megabytesOf(scene);
    if (!scene.server.pid()) await scene.server.start();
    const ms = await recover(scene);
    say(`${trouble.name}: works after ${ms} ms, ${megabytes.toFixed()} MB`);
    await check(scene);
  } catch (error) {
    report(error instanceof Error ? `${error.stack}` : `${error}`);
  }
}

async function check(scene: Scene): Promise<void> {
  for (const what of await checkAll(scene)) report(what);
}
