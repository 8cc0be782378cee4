// The drill of the whole app, with what must hold after every trouble.
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import type { ListedTask } from "@ombrelay/types/scheduled-tasks";
import { noLostWrites, noProcessLeft, untilAgentWorks } from "../checks.ts";
import { megabytesOfProcess } from "../processes.ts";
import { MEMBER_WORD } from "../secrets.ts";
import type { Subject } from "../subject.ts";
import { type AppScene, openAppScene } from "./scene.ts";
import { APP_TROUBLES } from "./troubles.ts";

/** The form of the stand-in cloud's tokens. */
const TOKEN_FORM = /(?<![\w-])[\w-]{43}(?![\w-])/g;

export const APP: Subject<AppScene> = {
  open: openAppScene,
  troubles: APP_TROUBLES,
  async recover(scene) {
    if (!isRunning(scene.app.pid)) {
      scene.report("the app ended by itself");
      await scene.restart();
    }
    await untilAgentWorks(scene);
  },
  megabytes: ({ app }) => megabytesOfProcess(app.pid),
  checks: [windowAnswers, noLostWrites, noTimeRanTwice, noProcessLeft, nothingTold],
};

async function windowAnswers({ app }: AppScene): Promise<string[]> {
  await app.newChat();
  const answer = await app.ask("read plan.md");
  return answer.includes("I read") ? [] : [`the agent answered in the window: ${answer}`];
}

async function noTimeRanTwice({ ask }: AppScene): Promise<string[]> {
  const { items } = await ask<{ items: ListedTask[] }>("GET /scheduled-tasks");
  return items.flatMap(({ name, runs }) => {
    const times = runs.flatMap(({ occurrence }) => occurrence ?? []);
    return new Set(times).size < times.length ? [`a time of the task ${name} ran twice`] : [];
  });
}

async function nothingTold({ app, secrets }: AppScene): Promise<string[]> {
  const logs = join(app.userData, "logs");
  const files = [app.outputFile, ...(await readdir(logs)).map((name) => join(logs, name))];
  const { telemetry, usage, hasIssued } = app.cloud;
  const texts = {
    "the log": (await Promise.all(files.map((file) => readFile(file, "utf8")))).join("\n"),
    telemetry: JSON.stringify([telemetry.posts, usage.bodies]),
  };
  return Object.entries(texts).flatMap(([where, text]) =>
    [
      ...secrets.in(text),
      ...(text.match(TOKEN_FORM)?.some(hasIssued) ? ["token of the cloud"] : []),
      ...(text.includes(MEMBER_WORD) ? ["word of the member's"] : []),
    ].map((what) => `${where} shows a ${what}`),
  );
}
