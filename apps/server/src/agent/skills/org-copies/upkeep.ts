// The two occasions on which copies of organisation skills are cleared out. Neither may fail its
// caller, and the store is only loaded once a copy has been made.
import { existsSync } from "node:fs";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { readBrivaneOrganization } from "../../models/facts-cache.ts";

/** Leaves only the bound organisation's current copies. Must run before the engine starts. */
export async function cleanOrgSkillCopiesAtStart(config: ServerConfig): Promise<void> {
  const root = config.orgSkillsRoot;
  if (!root || !existsSync(root)) return;
  try {
    const bound = await readBrivaneOrganization(config);
    const { removeCopies } = await import("./remove-copies.ts");
    await removeCopies(root, {
      keeps: ({ organization }) => organization === bound,
      removesIncoming: true,
    });
  } catch (error) {
    console.warn("[org-skills] could not clean the copies at start", error);
  }
}

/** Only for a catalogue that was read: a failed read must never count as an empty one. */
export async function removeUnlistedOrgSkillCopies(
  config: ServerConfig,
  { skills, readAt }: { skills: readonly { capability: string }[]; readAt: number },
): Promise<void> {
  if (!config.orgSkillsRoot || !existsSync(config.orgSkillsRoot)) return;
  try {
    const { orgSkillCopiesOf } = await import("./store.ts");
    const capabilities = skills.map(({ capability }) => capability);
    await orgSkillCopiesOf(config)?.removeUnlisted(capabilities, readAt);
  } catch (error) {
    console.warn("[org-skills] could not remove the copies no longer listed", error);
  }
}
