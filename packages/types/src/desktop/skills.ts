// The member's skills on this computer. A refusal carries a code, which the page words in the
// member's language, and an English sentence for the log.
import type { ExecResult } from "./exec-result.ts";

export type SkillRefusalCode = { code: string; path?: string };
export type SkillSecret = { file: string; kind: string };

export type SkillWriteResult = ExecResult & {
  refusal?: SkillRefusalCode;
  archive?: { code: "unsafe_path" | "too_large" | "unreadable"; path?: string };
  /** The skill was written, but the engine doesn't offer a skill without a description. */
  note?: "no_description";
  /** The name that an import used. */
  name?: string;
};

/** `path` is the skill's folder. */
export type LocalSkill = { name: string; path: string; description?: string; trigger?: string };

/** A skill in another app's folder. `refused` says why it can't be copied whole. */
export type SkillElsewhere = Omit<LocalSkill, "trigger"> & { refused?: string };

/** `path` is relative to the skill's folder, with "/" separators. */
export type SkillFile = { path: string; size: number };

export type SkillDraftState =
  | { exists: false }
  | { exists: true; invalid: string; secret?: SkillSecret; refusal?: SkillRefusalCode }
  | {
      exists: true;
      name: string;
      /** Ties a save to the content that the member was shown. */
      digest: string;
      saved: "none" | "same" | "different";
      clash?: { source: "plugin"; from: string } | { source: "bundled" };
    };

export type SkillDraftSaveResult =
  | { ok: true; name: string }
  | { ok: false; error: string; code?: "changed" | "unsafe"; refusal?: SkillRefusalCode };

export type HashedSkillFile = SkillFile & { sha256: string };

export type SkillDraftFileView =
  | { kind: "text"; text: string; truncated?: true }
  | { kind: "image"; mime: string; base64: string }
  | { kind: "binary"; size: number };

type Overwrite = { overwrite?: boolean };

export type SkillCommands = {
  importSkill(folderOrArchive: string, options?: Overwrite): SkillWriteResult;
  installSkillTemplate(name: string, content: string, options?: Overwrite): SkillWriteResult;
  resolveSkillRoot(): string;
  listLocalSkills(): LocalSkill[];
  readLocalSkill(
    name: string,
  ):
    | { path: string; content: string; secrets: SkillSecret[] }
    | { path: string; refusal: SkillRefusalCode; error: string };
  writeLocalSkill(name: string, content: string): SkillWriteResult;
  uninstallSkill(name: string): ExecResult;
  skillFiles(skill: { capability?: string; name?: string; path?: string }): SkillFile[] | null;
  listSkillsElsewhere(projectFolder: string): SkillElsewhere[];
  importSkillElsewhere(folder: string): SkillWriteResult;
  skillDraftState(draftPath: string): SkillDraftState;
  skillDraftSave(
    draftPath: string,
    options: { digest: string; replace?: boolean },
  ): SkillDraftSaveResult;
  skillDraftFiles(draftPath: string): { draft: HashedSkillFile[]; saved: HashedSkillFile[] | null };
  skillDraftFile(draftPath: string, file: string, side?: "draft" | "saved"): SkillDraftFileView;
};
