// Starts a used app again and again, each time with one odd thing on its disk.
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { cp, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { promisify } from "node:util";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { runApp, type TestApp } from "../../app-tests/start-app.ts";
import type { Chance } from "../chance.ts";
import { type Damage, listDamages } from "./damage.ts";
import { type Shown, useForWeeks, whatIsShown } from "./used-home.ts";

const AT_ONCE = 4;
const START_LIMIT_MS = 5 * 60_000;
/** What the member and the agent made, from the home folder. */
const MADE = /^(Examples|Projects|Documents|Brivane|\.config\/[^/]+\/(content|agent))\//;
/** Nobody can mend a changed one, so it may go. */
const SEALED = /\/brivane-auth\.bin$/;
/** Without these the app can't run: its own folder, its settings, and the engine's data. */
const MAY_STOP =
  /^\.config(\/[^/]+(\/(server(\/runtime\.sqlite(-\w+)?)?|engine(\/data(\/opencode(\/opencode\.db)?)?)?))?)?$/;

type Needs = {
  parts: AsyncDisposableStack;
  chance: Chance;
  starts: number;
  /** How many of them an earlier run with this seed has made. */
  made: number;
  /** Takes only the damages whose names hold these words. */
  only: string;
  report(what: string): void;
  say(line: string): void;
};

export async function drillDisks({ parts, chance, starts, made, only, report, say }: Needs) {
  let left: string[] | undefined;
  async function work() {
    const used = await prepare(parts);
    const damages = new Map((await listDamages(used.home)).map((one) => [one.name, one]));
    const names = [...damages.keys()].filter((name) => name.includes(only));
    left ??= chance.shuffled(names).slice(made, starts);
    for (let name = left.shift(); name; name = left.shift()) {
      const amiss = await firstOf(used.startWith(damages.get(name)!), { ms: START_LIMIT_MS });
      say(name);
      // This app may still be starting, so no later damage could be judged with it.
      if (!amiss) return report(`${name}: the start never ended`);
      for (const one of amiss) report(`${name}: ${one}`);
    }
  }
  await Promise.all(Array.from({ length: Math.min(AT_ONCE, starts - made) }, work));
}

async function prepare(parts: AsyncDisposableStack) {
  // Each start begins with the same saved sign-in, whose one refresh would be spent after the first.
  const env = { STAND_IN_TOKEN_SECONDS: String(24 * 60 * 60) };
  const app = await runApp(parts, { modelPauseMs: 0, env });
  await useForWeeks(app);
  await app.quit();
  const kept = join(dirname(app.home), "used-home");
  await copy(app.home, kept);
  parts.defer(() => removeRetrying(app.home));
  await app.restart();
  const usual = await whatIsShown(app);
  await app.quit();
  const contents = await contentsOf(kept);

  /** Returns what is amiss. */
  async function startWith({ keepsContent, apply }: Damage): Promise<string[]> {
    await removeRetrying(app.home);
    await copy(kept, app.home);
    const place = await apply(app.home);
    const isThere = existsSync(place);
    const before = keepsContent ? contents : await contentsOf(app.home);
    await writeFile(app.outputFile, "");
    const { amiss, hidden } = await start(app, place, usual);
    await app.quit();

    const told = [await readFile(app.outputFile, "utf8"), ...hidden.map(({ value }) => value)];
    if (hidden.length > 0 && isThere && !told.join().includes(place)) {
      amiss.push(`nothing says why there is no ${hidden.map(({ name }) => name).join(", ")}`);
    }
    await promisify(execFile)("chmod", ["-R", "u+rwX", app.home]);
    const left = new Set((await contentsOf(app.home)).values());
    const holds = (file: string) => hidden.some(({ keptIn }) => keptIn.includes(file));
    for (const [file, content] of before) {
      if (!keepsContent && SEALED.test(file)) continue;
      const isLost = !left.has(content) && (MADE.test(file) || holds(join(app.home, file)));
      if (isLost) amiss.push(`${file} was deleted or overwritten`);
    }
    return amiss;
  }
  return { home: kept, startWith };
}

/** `hidden` is what lies in the damaged file or folder, and therefore isn't shown as usual. */
async function start(app: TestApp, place: string, usual: Shown[]) {
  function stopped(sentence: string) {
    const amiss = MAY_STOP.test(relative(app.home, place)) ? [] : ["it stops the start"];
    if (!sentence.includes(place)) amiss.push(`the start ends without its path: ${sentence}`);
    return { amiss, hidden: [] };
  }
  try {
    await app.restart();
  } catch (error) {
    await removeRetrying((error as { kept: string }).kept);
    return stopped((error as Error).message);
  }
  const boot = await app.invoke("runtimeBootstrap");
  if (!boot.ok) return stopped(`${boot.error}\n${boot.detail}`);

  // Without its whole folder it starts as new.
  if (isOrLiesIn(place, app.userData)) return { amiss: [], hidden: [] };

  async function changed() {
    const shown = new Map((await whatIsShown(app)).map(({ name, value }) => [name, value]));
    return usual
      .map((one) => ({ ...one, value: shown.get(one.name) ?? "nothing", usually: one.value }))
      .filter(({ value, usually }) => value !== usually);
  }
  const isHidden = ({ keptIn }: Shown) => keptIn.some((one) => isAbout(place, one));
  const isExpected = (one: Shown) => isHidden(one) || one.needs.some((one) => isAbout(place, one));
  let odd = await changed();
  // On a busy machine an answer may come too late.
  if (!odd.every(isExpected)) odd = await changed();
  const amiss = odd
    .filter((one) => !isExpected(one))
    .map(({ name, value, usually }) => `${name}: ${value} in place of ${usually}`);
  return { amiss, hidden: odd.filter(isHidden) };
}

const isAbout = (place: string, kept: string) => isOrLiesIn(place, kept) || isOrLiesIn(kept, place);

const copy = (from: string, to: string) =>
  cp(from, to, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });

/** A hash of every file, by its path in the folder. */
async function contentsOf(folder: string): Promise<Map<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((one) => one.isFile()).map((one) => join(one.parentPath, one.name));
  const hashed = files.map(async (file) => {
    const hash = createHash("sha1").update(await readFile(file));
    return [relative(folder, file), hash.digest("hex")] as const;
  });
  return new Map(await Promise.all(hashed));
}
