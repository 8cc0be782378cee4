// The drill of the whole app, with what must hold after every trouble.
import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import type { ListedTask } from "@ombrelay/types/scheduled-tasks";
import { noLostWrites, noProcessLeft, untilAgentWorks } from "../checks.ts";
import { megabytesOfProcess } from "../processes.ts";
import { MEMBER_WORD } from "../secrets.ts";
import type { Subject } from "../subject.ts";
import { type AppScene, openAppScene } from "./scene.ts";
import { RUNS_FILE } from "./stores.ts";
import { APP_TROUBLES, ENGINE, findBelow } from "./troubles.ts";

/**
 * The context is up to 160 characters before the word and 40 after it, within one line, since a
 * dot matches no line break. Ignoring case also catches the capitals that the check of the window
 * makes the agent print.
 */
const MEMBER_WORD_IN_CONTEXT = new RegExp(`.{0,160}${MEMBER_WORD}.{0,40}`, "i");

export const APP: Subject<AppScene> = {
  open: openAppScene,
  troubles: APP_TROUBLES,
  async recover(scene) {
    // Troubles that kill the app start it again themselves, so an app that is dead here wasn't
    // ended by them.
    if (!isRunning(scene.app.pid)) {
      scene.report("the app ended by itself");
      await scene.restart();
    }
    await untilAgentWorks(scene);
  },
  megabytes: ({ app }) => megabytesOfProcess(app.pid),
  checks: [windowAnswers, noLostWrites, noTimeRanTwice, noProcessLeft, nothingTold],
  async summary(scene) {
    const runs = (await linesOfRuns(scene)).length;
    return `${runs} scheduled runs, ${scene.seen.reports} posts of telemetry and usage counts read`;
  },
};

async function windowAnswers({ app }: AppScene): Promise<string[]> {
  await app.newChat();
  // The word in capitals has to come from running the command, as repeating the prompt wouldn't
  // give it.
  const answer = await app.ask(`run \`echo ${MEMBER_WORD} | tr a-z A-Z\``);
  const isRight = answer.includes(MEMBER_WORD.toUpperCase());
  return isRight ? [] : [`the agent answered in the window: ${answer}`];
}

async function linesOfRuns({ app }: AppScene): Promise<string[]> {
  const file = join(app.project, RUNS_FILE);
  // Before the first run there is no file, which counts as no runs. The filter drops the empty
  // string after the last line break.
  return existsSync(file) ? (await readFile(file, "utf8")).split("\n").filter(Boolean) : [];
}

/** By what the runs did, and by the app's records, which also have the runs that failed. */
async function noTimeRanTwice(scene: AppScene): Promise<string[]> {
  const { items } = await scene.ask<{ items: ListedTask[] }>("GET /scheduled-tasks");
  const recorded = items.flatMap(({ name, runs }) =>
    runs.map(({ occurrence }) => `the time ${occurrence} of ${name}`),
  );
  const done = (await linesOfRuns(scene)).map((line) => `the prompt with ${line}`);
  const all = [...recorded, ...done];
  // Each repeat after the first is reported, so three equal entries give two lines. The two lists
  // are worded differently, so a run that is both recorded and done isn't a repeat.
  return all.filter((one, at) => all.indexOf(one) !== at).map((one) => `${one} ran twice`);
}

async function nothingTold(scene: AppScene): Promise<string[]> {
  const { app, secrets, seen } = scene;
  // Must come before the search below, which finds only the secrets added by then.
  await secrets.addEnginePassword((await findBelow(scene, ENGINE))?.pid);
  const logs = join(app.userData, "logs");
  const files = [app.outputFile, ...(await readdir(logs)).map((name) => join(logs, name))];
  // Taking the posts out means that the next check reads only newer ones, while the log files are
  // read whole each time.
  const reports = [...app.cloud.telemetry.posts.splice(0), ...app.cloud.usage.bodies.splice(0)];
  seen.reports += reports.length;
  const texts = {
    "the log": (await Promise.all(files.map((file) => readFile(file, "utf8")))).join("\n"),
    telemetry: JSON.stringify(reports),
  };
  return Object.entries(texts).flatMap(([where, text]) => {
    const [word] = MEMBER_WORD_IN_CONTEXT.exec(text) ?? [];
    const shown = [...secrets.in(text), ...(word ? [`word of the member's: ${word}`] : [])];
    return shown.map((what) => `${where} shows a ${what}`);
  });
}
