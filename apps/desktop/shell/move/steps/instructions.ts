// The member's global instructions go into Your content.
import { copyFile, stat } from "node:fs/promises";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { isTaken } from "../staging.ts";
import { DONE, type MoveStepContext, type MoveStepResult } from "../step.ts";

/** A larger file is not prose. */
const INSTRUCTIONS_MAX_BYTES = MIB;

export async function moveInstructions(context: MoveStepContext): Promise<MoveStepResult> {
  const source = context.old.member.agentsFile;
  const target = context.roots.content.agentsFile;
  const found = await stat(source).catch(() => undefined);
  if (!found) return DONE;
  if (!found.isFile() || found.size > INSTRUCTIONS_MAX_BYTES) {
    context.skipped(source, "not a regular file of a sensible size");
  } else if (await isTaken(target)) {
    context.skipped(source, "Your content already has instructions, not replaced");
  } else {
    const staged = await context.stagePathFor(target);
    await copyFile(source, staged);
    await context.place(staged, target);
  }
  return DONE;
}
