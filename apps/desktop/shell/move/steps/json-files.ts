import { writeFile } from "node:fs/promises";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import type { MoveStepContext } from "../step.ts";

/** Writes a private file that isn't there yet. Resolves to whether it did. */
export async function placeJson(context: MoveStepContext, target: string, value: object) {
  const staged = await context.stagePathFor(target);
  await writeFile(staged, jsonText(value), { mode: 0o600, flush: true });
  return context.place(staged, target);
}

export const replaceJson = (file: string, value: object) =>
  replaceFileWhole(file, jsonText(value), { move: renameWithRetry });

export const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
