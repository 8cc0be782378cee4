// The member's saved environment variables, without those that the app itself reads.
import { existsSync } from "node:fs";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { isReservedEnvKey } from "@ombrelay/foundation/process/reserved-variables";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { counted, DONE, type MoveStepContext, type MoveStepResult } from "../step.ts";
import { notAdded, placeJson, replaceJson } from "./json-files.ts";

/**
 * Merges the old variables into the new environment file without overwriting any that are already
 * there. Entries with a reserved key or no readable key are filtered out first, and their number
 * is reported. What is left becomes a new file when there is none, or is appended to the existing
 * one when its key is new there. An unreadable old file is skipped and the step still counts as
 * done, but an unreadable new file fails the step, so that its content is not replaced.
 */
export async function moveEnvironment(context: MoveStepContext): Promise<MoveStepResult> {
  const source = context.old.server.envFile;
  if (!existsSync(source)) return DONE;
  const old = readVariablesFile(source);
  if (!old) {
    context.skipped(source, "not an environment file Plenvo wrote");
    return DONE;
  }
  const kept = old.variables.filter((entry) => {
    const key = keyOf(entry);
    return key !== undefined && !isReservedEnvKey(key);
  });
  const dropped = old.variables.length - kept.length;
  if (dropped > 0) {
    const reason = "Plenvo's own wiring and service addresses are not moved";
    context.skipped(counted(dropped, "variable"), reason);
  }
  if (kept.length === 0) return DONE;

  const target = context.roots.server.envFile;
  if (!existsSync(target)) {
    // The spread carries the old document's other fields along, which happens only when a new file
    // is made.
    const isPlaced = await placeJson(context, target, { ...old, variables: kept });
    if (isPlaced) context.copied(counted(kept.length, "variable"));
    return DONE;
  }
  const own = readVariablesFile(target);
  if (!own) return await notAdded(target, "variables");
  const ownKeys = new Set(own.variables.map(keyOf));
  // With A and B in the new file and B and C kept from the old one, only C is added, and B keeps
  // its new value.
  const missing = kept.filter((entry) => !ownKeys.has(keyOf(entry)));
  if (missing.length === 0) return DONE;
  await replaceJson(target, { ...own, variables: [...own.variables, ...missing] });
  context.copied(counted(missing.length, "variable"));
  return DONE;
}

const keyOf = (entry: unknown) => textOf(fieldsOf(entry).key);

/**
 * Undefined stands both for a file without a JSON object and for one whose variables are no array.
 */
function readVariablesFile(file: string) {
  const document = readJsonObject(file);
  const variables: unknown = document?.variables;
  return Array.isArray(variables) ? { ...document, variables: variables as unknown[] } : undefined;
}
