/*
 * Prepares the member's skills folder and the commands that work on it, and ties the copies of
 * organisation skills to the signed-in member. The commands for skills and for moving them share
 * one folder object, which is also handed to the caller.
 */
import { join } from "node:path";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { createSkillCommands } from "../skills/commands.ts";
import { createMoveSkillCommands } from "../skills/move-commands.ts";
import { createSkillsFolder } from "../skills/skills-folder.ts";
import type { WiredAccount } from "./account.ts";
import type { Launch } from "./launch.ts";

export function wireSkills({ roots, resources }: Launch, { account }: { account: WiredAccount }) {
  // The copies of organisation skills belong to whoever was signed in.
  account.onMemberLeft(() => {
    // Nothing waits for this removal, so its failure has to be caught here. It is only logged, and
    // the sign-out goes on.
    removeRetrying(roots.desktop.orgSkills).catch((error) =>
      console.warn("[org-skills] removing the copies at sign-out failed:", messageOf(error)),
    );
  });
  const folder = createSkillsFolder(roots.member.skills);
  const bundledSkillsDir = join(resources, "skills");
  const commands = {
    ...createSkillCommands({ roots, folder, bundledSkillsDir }),
    ...createMoveSkillCommands({ folder }),
  };
  return { folder, commands };
}
