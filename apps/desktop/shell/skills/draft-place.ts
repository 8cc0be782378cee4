// The page names a draft by its path, so every operation first proves that the path lies in a
// scratch folder that the app made.
import { join, relative, resolve, sep } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { SCRATCH_DIR_NAME } from "@ombrelay/foundation/workspaces/ids";
import { realPathOf } from "./disk.ts";

export type DraftOptions = {
  draftPath: string;
  scratchRoot: string;
  skillsRoot: string;
  pluginSkillsRoot: string;
};

export const skillDraftOptions = (roots: Roots, draftPath: string): DraftOptions => ({
  draftPath,
  scratchRoot: scratchRootFor(draftPath, roots.agent.scratch, roots.old.desktop.scratch),
  skillsRoot: roots.member.skills,
  pluginSkillsRoot: join(roots.agent.plugins, "skills"),
});

/** A chat from before the app's data moved has its drafts in the older scratch folder. */
const scratchRootFor = (draftPath: string, current: string, preMove: string) =>
  isOrLiesIn(preMove, resolve(draftPath)) ? preMove : current;

/** Returns the draft's real path, on which every later step must work. */
export async function assertInScratch({ draftPath, scratchRoot }: DraftOptions): Promise<string> {
  const [root, draft] = await Promise.all([realPathOf(scratchRoot), realPathOf(draftPath)]);
  if (root && draft) {
    const [workspace = "", ...below] = relative(root, draft).split(sep);
    if (SCRATCH_DIR_NAME.test(workspace) && below.length > 0) return draft;
  }
  throw new Error(`${draftPath} is not inside a scratch directory this app made.`);
}
