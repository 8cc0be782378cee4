/*
 * Runs the scheduled-task measurements in a process of their own against an idle engine, and
 * returns the lines it sends.
 */
import type { Line } from "./lines.ts";
import { makeFolder, startProgram } from "./processes.ts";

export async function measureScheduledTasks(): Promise<Line[]> {
  await using folder = await makeFolder();
  await using engine = await startProgram("idle-engine");
  await using measured = await startProgram<Line[]>("scheduled-runs", folder.path, engine.sent);
  return measured.sent;
}
