import { writeFile } from "node:fs/promises";
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import type { MoveStepContext, MoveStepResult } from "../step.ts";

/** Writes a private file that isn't there yet. Resolves to whether it did. */
export async function placeJson(context: MoveStepContext, target: string, value: object) {
  const staged = await context.stagePathFor(target);
  await writeFile(staged, jsonText(value), { mode: 0o600, flush: true });
  return context.place(staged, target);
}

export const replaceJson = (file: string, value: object) =>
  replaceFileWhole(file, jsonText(value), { move: renameWithRetry });

export const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** For a file of the app's that holds no JSON. Where it can't be read at all, the failure says what mends it. */
export async function notAdded(target: string, what: string): Promise<MoveStepResult> {
  await readNamed(target);
  return { status: "failed", note: `${target} is not readable, ${what} not added` };
}
