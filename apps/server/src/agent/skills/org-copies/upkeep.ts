// The server's copies of organisation skills, and the two occasions on which they are cleared out.
// Neither may fail its caller, and the store is only loaded when it is needed.
import { existsSync } from "node:fs";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { runningSessions } from "../../../core/engine-client/chats-of-projects.ts";
import { readBrivaneOrganization } from "../../models/facts-cache.ts";

type Catalogue = { skills: readonly { capability: string }[]; readAt: number };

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

export type OrgSkillCopies = NonNullable<ReturnType<typeof orgSkillCopiesOf>>;

/** Undefined for a server that keeps no copies, as one started from the command line. */
export function orgSkillCopiesOf(config: ServerConfig) {
  const root = config.orgSkillsRoot;
  if (!root) return undefined;
  const load = async () => {
    const { createOrgSkillCopies } = await import("./store.ts");
    return createOrgSkillCopies({ root, runningSessions: () => runningSessions(config) });
  };
  let loading: ReturnType<typeof load> | undefined;
  const store = () => (loading ??= load());

  return {
    store,
    /** Only for a catalogue that was read: a failed read must never count as an empty one. */
    async removeUnlisted({ skills, readAt }: Catalogue): Promise<void> {
      if (!existsSync(root)) return;
      try {
        const capabilities = skills.map(({ capability }) => capability);
        await (await store()).removeUnlisted(capabilities, readAt);
      } catch (error) {
        console.warn("[org-skills] could not remove the copies no longer listed", error);
      }
    },
  };
}
