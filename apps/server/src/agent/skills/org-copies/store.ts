// The copies of organisation skills. The rail's answer to a skill holds only its instructions; the
// first time the agent runs it, the skill's other files are copied to this computer.
import { existsSync } from "node:fs";
import { utimes } from "node:fs/promises";
import { dirname, join } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { ORG_SKILL_MANIFEST } from "@ombrelay/skills/names";
import { DIGEST, type Manifest } from "./listing.ts";
import { type CopyLimits, DEFAULT_COPY_LIMITS, makeCopy } from "./make-copy.ts";
import type { SkillOnRail } from "./rail-files.ts";
import { type RemovalPass, removeCopies, removeCopiesOf } from "./remove-copies.ts";

export type CopyOutcome = { ok: true; folder: string } | { ok: false; reason: string };

type Needs = {
  root: string;
  /** The chats whose turn is running; undefined when an engine can't say. */
  runningSessions(): Promise<ReadonlySet<string> | undefined>;
  limits?: CopyLimits;
};

export function createOrgSkillCopies(needs: Needs) {
  const { root, limits = DEFAULT_COPY_LIMITS } = needs;
  const inTheMaking = new Map<string, Promise<string>>();
  /** By copy: the chats that were given it. */
  const askedBy = new Map<string, Set<string>>();

  function makeOnce(skill: SkillOnRail): Promise<string> {
    const key = JSON.stringify([skill.capability, skill.digest]);
    const making =
      inTheMaking.get(key) ?? makeCopy(root, skill, limits).finally(() => inTheMaking.delete(key));
    inTheMaking.set(key, making);
    return making;
  }

  /** A pass that spares the copies of running chats. It asks the engines once at most. */
  function passKeeping(keeps: RemovalPass["keeps"]): RemovalPass {
    let asking: ReturnType<Needs["runningSessions"]> | undefined;
    return {
      keeps,
      async isInUse(copy) {
        if (!askedBy.has(copy)) return false;
        asking ??= needs.runningSessions().catch(() => undefined);
        const running = await asking;
        return !running || [...(askedBy.get(copy) ?? [])].some((chat) => running.has(chat));
      },
      onRemoved: (copy) => void askedBy.delete(copy),
    };
  }

  async function handOut(folder: string, sessionID: string) {
    askedBy.set(folder, (askedBy.get(folder) ?? new Set()).add(sessionID));
    // The manifest's time marks the skill's current copy.
    const now = new Date();
    await utimes(join(folder, ORG_SKILL_MANIFEST), now, now).catch(() => {});
    const keepingIt = { ...passKeeping(() => true), current: folder };
    await removeCopiesOf(dirname(folder), keepingIt).catch((error) =>
      console.warn("[org-skills] could not remove a skill's older copies", error),
    );
  }

  return {
    async ensureOrgSkillCopy(skill: SkillOnRail, sessionID: string): Promise<CopyOutcome> {
      if (!DIGEST.test(skill.digest)) {
        return { ok: false, reason: "the skill's answer named no folder digest" };
      }
      try {
        for (let tried = 0; tried < 2; tried += 1) {
          const folder = await makeOnce(skill);
          await handOut(folder, sessionID);
          if (existsSync(folder)) return { ok: true, folder };
          // A removal that was decided before this chat had the copy has taken it.
        }
        return { ok: false, reason: "the copy was removed as soon as it was made" };
      } catch (error) {
        return { ok: false, reason: messageOf(error) };
      }
    },

    /** A copy that was handed out after the catalogue was asked for, at `listedAt`, stays. */
    removeUnlisted(capabilities: readonly string[], listedAt: number) {
      const isListed = ({ plugin, skill }: Manifest) =>
        [`plugin:${plugin}:${skill}`, `skill:${skill}`].some((one) => capabilities.includes(one));
      const pass = passKeeping((manifest) => isListed(manifest) || manifest.namedAt > listedAt);
      return removeCopies(root, pass);
    },
  };
}
