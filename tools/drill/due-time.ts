// However the server dies around a due time, each task ends with exactly one record of that time, a
// run or a missed time, and no run stays "running".
import { setTimeout as pause } from "node:timers/promises";
import type { ListedTask, TaskView } from "@ombrelay/types/scheduled-tasks";
import type { Chance } from "./chance.ts";
import type { Scene } from "./scene.ts";

const KILLS = 3;
/** They start one after another, so one kill meets some before, during and after their start. */
const TASKS = 6;
const SETTLE_LIMIT_MS = 30_000;

export async function killAroundDueTime({ server, ask, workspace }: Scene, chance: Chance) {
  const ids: string[] = [];
  let due = 0;
  // Hours away, so that it can't come by itself during the drill.
  const time = new Date(Date.now() + 12 * 3_600_000).toISOString().slice(11, 16);
  while (ids.length < TASKS) {
    const { item } = await ask<{ item: TaskView }>("POST /scheduled-tasks", {
      name: "Drill",
      prompt: "run `sleep 1`",
      folder: workspace,
      model: { providerID: "brivane", modelID: "zur-5.3-flash" },
      schedule: { kind: "daily", time, timezone: "UTC" },
    });
    ids.push(item.id);
    due = item.nextRun ?? 0;
  }
  const startAtDueTime = () => server.start("program", due - Date.now());

  // A server looks for due tasks as it starts.
  for (let kills = 0; kills < KILLS; kills += 1) {
    await server.kill();
    await startAtDueTime();
    await pause(chance.between(0, 100 * 5 ** kills));
  }
  await server.kill();
  await startAtDueTime();

  const readProblems = async () => {
    const { items } = await ask<{ items: ListedTask[] }>("GET /scheduled-tasks");
    return items.filter(({ id }) => ids.includes(id)).flatMap(problemsOf);
  };
  // This server still has to run the tasks that no earlier one reached.
  const limit = Date.now() + SETTLE_LIMIT_MS;
  while ((await readProblems()).length > 0 && Date.now() < limit) await pause(250);
  const problems = await readProblems();
  for (const id of ids) await ask(`DELETE /scheduled-tasks/${id}`);
  return problems;
}

function problemsOf({ runs, missed }: ListedTask): string[] {
  if (runs.some(({ status }) => status === "running")) return ["a run is left running"];
  const records = runs.length + (missed ? 1 : 0);
  return records === 1 ? [] : [`one due time has ${records} records`];
}
