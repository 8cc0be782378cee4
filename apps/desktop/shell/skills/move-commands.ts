/*
 * Checks what arrives over the bridge before any skill work starts. Both commands turn an untyped
 * bundle into a bounded buffer, and bringing in also checks the list of choices; a bad argument
 * throws, which rejects the command. The work itself is imported on demand, so its module loads
 * with the first valid call.
 */
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { MoveSkillChosen, MoveSkillCommands } from "@ombrelay/types/desktop/move-skills";
import { MOVE_BUNDLE_MAX_BASE64_CHARS, MOVE_BUNDLE_MAX_BYTES } from "@ombrelay/types/limits";
import type { Handlers } from "../bridge/handlers.ts";
import type { SkillsFolder } from "./skills-folder.ts";

export const createMoveSkillCommands = ({ folder }: { folder: SkillsFolder }) =>
  ({
    async checkMoveSkills(_event, bundle) {
      const zip = parseBundle(bundle);
      return (await import("./move-skills.ts")).checkMoveSkills(zip, folder);
    },
    async bringInMoveSkills(_event, bundle, chosen) {
      const [zip, items] = [parseBundle(bundle), parseChosen(chosen)];
      return (await import("./move-skills.ts")).bringInMoveSkills(zip, items, folder);
    },
  }) satisfies Handlers<MoveSkillCommands>;

function parseBundle(bundle: unknown): Buffer {
  // The text length is tested before decoding, which bounds the memory used. The decoded size is
  // tested again below.
  const zip = isTextUpTo(bundle, MOVE_BUNDLE_MAX_BASE64_CHARS) && Buffer.from(bundle, "base64");
  if (zip && zip.length <= MOVE_BUNDLE_MAX_BYTES) return zip;
  throw new Error("The bundle must be a zip of at most 40 MiB, as base64.");
}

function parseChosen(chosen: unknown): MoveSkillChosen[] {
  if (Array.isArray(chosen) && chosen.length <= 1000 && chosen.every(isChosen)) return chosen;
  throw new Error("Each chosen skill needs its name and its fingerprint.");
}

function isChosen(item: unknown): item is MoveSkillChosen {
  // A missing `replace` counts as false, but null is rejected because the default covers undefined
  // alone.
  const { name, fingerprint, replace = false } = fieldsOf(item);
  return isTextUpTo(name, 200) && isTextUpTo(fingerprint, 64) && typeof replace === "boolean";
}

const isTextUpTo = (value: unknown, length: number): value is string =>
  typeof value === "string" && value.length <= length;
