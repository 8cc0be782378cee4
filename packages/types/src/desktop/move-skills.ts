// The skills in a move bundle, which comes as base64.
import type { SkillRefusalCode, SkillWriteResult } from "./skills.ts";

export type MoveSkillCheck = {
  /** The skill's folder in the bundle. */
  name: string;
  /** Ties the member's choice to the files that they were shown. */
  fingerprint: string;
  description: string | null;
  status: "new" | "already_in_brivane" | "replaces" | "refused";
  refusal?: SkillRefusalCode;
};

export type MoveSkillsChecked = {
  skills: MoveSkillCheck[];
  unreadable?: SkillWriteResult["archive"];
};

export type MoveSkillChosen = { name: string; fingerprint: string; replace?: boolean };

export type MoveSkillBrought =
  | { name: string; ok: true; replaced: boolean }
  | { name: string; ok: false; reason: string; path?: string };

export type MoveSkillCommands = {
  checkMoveSkills(bundle: string): MoveSkillsChecked;
  bringInMoveSkills(bundle: string, chosen: MoveSkillChosen[]): MoveSkillBrought[];
};
