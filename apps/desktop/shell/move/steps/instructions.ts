// The member's global instructions and own commands go into Your content.
import { copyFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { isTaken, namesIn } from "../staging.ts";
import { counted, DONE, type MoveStepContext, type MoveStepResult, oldFolders } from "../step.ts";

/** A larger file is not prose. */
const TEXT_MAX_BYTES = MIB;

/**
 * An error while copying the instructions ends the whole step, whereas a failing command is
 * counted and the loop goes on to the next one.
 */
export async function moveInstructions(context: MoveStepContext): Promise<MoveStepResult> {
  const { member } = context.old;
  const { agentsFile, commands } = context.roots.member;
  const hasInstructions = "Your content already has instructions, not replaced";
  await moveText(context, member.agentsFile, agentsFile, hasInstructions);

  let failures = 0;
  for (const folder of oldFolders(context.old, "commands")) {
    for (const name of await namesIn(folder)) {
      // Takes "a.md" but neither ".md" nor ".draft.md": a character other than a dot must come
      // before the ending.
      if (!/^[^.].*\.md$/.test(name)) continue;
      const source = join(folder, name);
      // When two old folders hold a command of the same name, the folder listed first wins,
      // because the later one finds the target taken.
      await moveText(context, source, join(commands, name)).catch((error) => {
        failures += 1;
        context.skipped(source, `could not be copied: ${messageOf(error)}`);
      });
    }
  }
  if (failures === 0) return DONE;
  return { status: "partly done", note: `${counted(failures, "command")} could not be copied` };
}

async function moveText(
  context: MoveStepContext,
  source: string,
  target: string,
  whenTaken = "already in Your content, not replaced",
) {
  // A source that can't be looked up counts as absent and is passed over without a report. Links
  // are followed here, so a link to a regular file is accepted.
  const found = await stat(source).catch(() => undefined);
  if (!found) return;
  if (!found.isFile() || found.size > TEXT_MAX_BYTES) {
    context.skipped(source, "not a regular file of a sensible size");
  } else if (await isTaken(target)) {
    context.skipped(source, whenTaken);
  } else if (context.mode === "first" && context.wasPlaced(target)) {
    // While another command fails, every start runs this step again.
    context.skipped(source, "deleted from Your content since it was moved, not brought back");
  } else {
    // Copying to a staging path first keeps a half-written file from appearing under the target's
    // name.
    const staged = await context.stagePathFor(target);
    await copyFile(source, staged);
    await context.place(staged, target);
  }
}
