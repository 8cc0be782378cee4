/*
 * Applies one patch to several files. The text becomes steps with located paths, the member is
 * asked about the folders and files, and the steps are then played through in memory on the files'
 * present texts. Writing starts only once every step has fitted, so a step that fails leaves the
 * disk untouched.
 */
import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { defineTool } from "./define.ts";
import { applyHunks, type PatchStep, readPatch } from "./patch-text.ts";
import type { Paths } from "./paths.ts";
import { readText, type Turns, writeText } from "./text-files.ts";

const DESCRIPTION = `Changes several files at once, all or none. The patch has this form:
*** Begin Patch
*** Add File: new.txt
+each line of the new file
*** Update File: old.txt
*** Move to: renamed.txt
@@ a line of the file, to say where
 a line that stays
-a line that goes
+a line that comes
*** Delete File: gone.txt
*** End Patch
"Move to" and the text after @@ may be left out.`;

/** A file's text before and after the patch; undefined where there is no file. */
type Change = { path: string; before: string | undefined; after: string | undefined };

export const createApplyPatchTool = (paths: Paths, inTurn: Turns) =>
  defineTool({
    name: "apply_patch",
    description: DESCRIPTION,
    input: z.object({ patchText: z.string().describe("The whole patch") }),
    async run({ patchText }, context) {
      const steps = readPatch(patchText).map((step) => located(step, paths));
      // A move touches two files, so the target needs permission as much as the source. The set
      // below keeps a file named by several steps from being asked about twice.
      const named = steps.flatMap((step) =>
        step.kind === "update" && step.moveTo ? [step.path, step.moveTo] : [step.path],
      );
      const files = [...new Set(named)];
      for (const folder of new Set(files.map(dirname))) await paths.askForFolder(folder, context);
      await context.ask({ permission: "apply_patch", patterns: files, always: ["*"] });
      // The files are read in here, after the questions, because an answer can take long and the
      // texts may change meanwhile. The run may also have been stopped during that wait, hence the
      // check for an abort.
      return inTurn(async () => {
        context.abort.throwIfAborted();
        const changes = await changesOf(steps);
        // Writes come before removals: a moved file stands at its new path before the old one
        // goes, and a write that fails ends the run with nothing deleted.
        for (const { path, after } of changes) {
          if (after !== undefined) await writeText(path, after);
        }
        for (const { path, after } of changes) {
          // With force, a file that has vanished in the meantime is no error.
          if (after === undefined) await rm(path, { force: true });
        }
        const lines = changes.map(({ path, after }) =>
          after === undefined ? `Deleted ${path}.` : `Wrote ${path}.`,
        );
        const title = changes.map(({ path }) => paths.nameOf(path)).join(", ");
        return { title, output: lines.join("\n") };
      });
    },
  });

function located(step: PatchStep, paths: Paths): PatchStep {
  const path = paths.locate(step.path);
  if (step.kind !== "update" || !step.moveTo) return { ...step, path };
  return { ...step, path, moveTo: paths.locate(step.moveTo) };
}

/** Works out every file's new text before anything is written; a later step sees the earlier ones. */
async function changesOf(steps: PatchStep[]): Promise<Change[]> {
  // Holds one entry per path, shared by all steps. "before" stays what the disk had, while "after"
  // moves on with each step, so an update that follows an add works on the added text.
  const changes = new Map<string, Change>();
  const changeOf = async (path: string, isDeleted = false) => {
    const known = changes.get(path);
    if (known) return known;
    const before = await readText(path, isDeleted);
    const change = { path, before, after: before };
    changes.set(path, change);
    return change;
  };
  for (const step of steps) {
    const { path } = step;
    const change = await changeOf(path, step.kind === "delete");
    if (step.kind === "add") {
      // Tests the state reached so far, not the disk: a path that an earlier step deleted may be
      // added again.
      if (change.after !== undefined) {
        throw new Error(`${path} is there already. Update it, or use write to replace it.`);
      }
      change.after = step.text;
      continue;
    }
    if (change.after === undefined) throw new Error(`${path} doesn't exist.`);
    const text = step.kind === "update" ? patched(path, change.after, step) : undefined;
    change.after = text;
    // A move onto its own path counts as a plain update; taken as a move, it would find its own
    // text at the target and fail.
    if (step.kind !== "update" || !step.moveTo || step.moveTo === path) continue;
    const target = await changeOf(step.moveTo);
    if (target.after !== undefined) {
      throw new Error(`${step.moveTo} is there already, so ${path} can't be moved there.`);
    }
    // Moving old.txt to new.txt leaves two entries: old.txt with a text before and none after, and
    // new.txt the other way round. The first becomes a removal, the second a write.
    change.after = undefined;
    target.after = text;
  }
  // Drops files that end as they began, such as one added and deleted again within the patch.
  return [...changes.values()].filter(({ before, after }) => before !== after);
}

/**
 * Puts the path in front of the message, since the patch may hold hunks for many files.
 */
function patched(path: string, text: string, { hunks }: Extract<PatchStep, { kind: "update" }>) {
  try {
    return applyHunks(text, hunks);
  } catch (error) {
    throw new Error(`${path} can't be changed: ${(error as Error).message}`, { cause: error });
  }
}
