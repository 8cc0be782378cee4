// However the server dies around a due time, the task runs at most once and no run stays "running".
import { setTimeout as pause } from "node:timers/promises";
import type { ScheduledRun, TaskView } from "@ombrelay/types/scheduled-tasks";
import type { Chance } from "./chance.ts";
import type { Scene } from "./scene.ts";

const KILLS = 3;

export async function killAroundDueTime({ server, ask, workspace }: Scene, chance: Chance) {
  const { item: task } = await ask<{ item: TaskView }>("POST /scheduled-tasks", {
    name: "Drill",
    prompt: "run `sleep 1`",
    folder: workspace,
    model: { providerID: "brivane", modelID: "zur-5.3-flash" },
    schedule: { kind: "daily", time: "08:00", timezone: "UTC" },
  });
  const due = task.nextRun ?? 0;
  const aheadMs = due - Date.now();

  // A server looks for due tasks as it starts, so each of these dies just before, during or after
  // the start of the run.
  for (let kills = 0; kills < KILLS; kills += 1) {
    await server.kill();
    await server.start("program", aheadMs);
    await pause(chance.between(0, 25 * 4 ** kills));
  }
  await server.kill();
  await server.start();

  const { items } = await ask<{ items: ScheduledRun[] }>(`GET /scheduled-tasks/${task.id}/runs`);
  await ask(`DELETE /scheduled-tasks/${task.id}`);
  const found = items.flatMap(({ status }) =>
    status === "running" ? "a run is left running" : [],
  );
  return items.length > 1 ? [...found, `one due time has ${items.length} runs`] : found;
}
