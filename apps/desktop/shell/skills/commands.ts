// The window's commands for skills. Their modules are loaded at first use.
import { dirname } from "node:path";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { isSkillName } from "@ombrelay/skills/names";
import { type Asking, newerTextRefusal, noteShownText } from "@ombrelay/skills/shown-texts";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { SkillCommands } from "@ombrelay/types/desktop/skills";
import { pathText, rawText, trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { utf8TextOf } from "../workspaces/utf8-text.ts";
import { skillDraftOptions } from "./draft-place.ts";
import type { SkillsFolder } from "./skills-folder.ts";

const NOT_FOUND = "Skill not found";

/**
 * A repeated import() of one module yields the same instance, so a command can call these loaders
 * every time without loading anything twice.
 */
const local = () => import("./local-skills.ts");
const skillFile = () => import("./skill-file.ts");
const importing = () => import("./import-skill.ts");
const elsewhere = () => import("./elsewhere.ts");
const drafts = () => import("./drafts.ts");
const draftFiles = () => import("./draft-files.ts");

/**
 * Arguments from the page arrive as unknown. The trimmed name is what gets checked and returned,
 * so callers must go on with the result and not with the raw value.
 */
function validateSkillName(value: unknown): string {
  const name = trimmedText(value);
  if (!isSkillName(name)) throw new Error("skill name must be kebab-case");
  return name;
}

function requiredPath(value: unknown, called: string): string {
  const path = pathText(value);
  if (!path) throw new Error(`${called} is required`);
  return path;
}

type Needs = { roots: Roots; folder: SkillsFolder; bundledSkillsDir: string };

export function createSkillCommands(needs: Needs): Handlers<SkillCommands, Asking> {
  const { roots, folder, bundledSkillsDir } = needs;
  // Commands that take a name look among the member's own skills. The wider list below is used in
  // one place, when skillFiles looks up a path.
  const own = [folder.path];
  const enginePlaces = [...own, roots.agent.plugins, roots.engine.configRoot, bundledSkillsDir];
  // Replacing needs exactly `true`: a 1 or "true" from the page counts as no, and so do options
  // that are left out.
  const target = (options: unknown) => ({
    folder,
    overwrite: fieldsOf(options).overwrite === true,
  });
  const findSkillMd = async (name: unknown) =>
    (await local()).findSkillMd(own, validateSkillName(name));
  // Builds the options without touching the disk. The proof that the path lies in a scratch folder
  // comes later, in the functions that receive them.
  const draftAt = (path: unknown) => skillDraftOptions(roots, rawText(path));

  return {
    resolveSkillRoot: () => folder.ensure(),
    listLocalSkills: async () => (await local()).listSkillsInRoots(own),

    async importSkill(_, picked, options) {
      const sourceDir = requiredPath(picked, "sourceDir");
      return (await importing()).importSkill({ sourceDir, ...target(options) });
    },

    async installSkillTemplate(_, name, content, options) {
      const skill = { name: validateSkillName(name), content: rawText(content) };
      return (await importing()).createSkillFolder({ ...skill, ...target(options) });
    },

    async readLocalSkill(asking, name) {
      const path = await findSkillMd(name);
      // An unknown name rejects here, while writeLocalSkill and uninstallSkill answer it with a
      // failed result.
      if (!path) throw new Error(NOT_FOUND);
      const { readSkillFile } = await skillFile();
      const read = await readSkillFile(path, (bytes) => utf8TextOf(path, bytes));
      // Returning here keeps a refused file from being noted as shown to this asker.
      if ("refusal" in read) return { path, ...read };
      // The note is kept for this path and asker, and writeLocalSkill hands the same pair to
      // newerTextRefusal before it overwrites anything.
      noteShownText(path, read.content, asking);
      const { secretsInFolder } = await import("@ombrelay/skills/secrets");
      return { path, ...read, secrets: await secretsInFolder(dirname(path)) };
    },

    async writeLocalSkill(asking, name, content) {
      const path = await findSkillMd(name);
      if (!path) return execResult(false, "", NOT_FOUND);
      const { skillTextOf, writeSkillFile } = await skillFile();
      const text = rawText(content);
      // The file is read again just before the write, so the comparison is with what the disk
      // holds now. A refusal ends the command with nothing written.
      const newer = newerTextRefusal(path, await skillTextOf(path), text, asking);
      if (newer) return execResult(false, "", newer);
      const result = await writeSkillFile(path, text);
      // What the disk now holds becomes the shown text, so this asker's next write is judged
      // against it. The sent text stands in when the file can't be read back.
      if (result.ok) noteShownText(path, (await skillTextOf(path)) ?? text, asking);
      return result;
    },

    async uninstallSkill(_, name) {
      const removed = await (await local()).removeSkill(folder.path, validateSkillName(name));
      return removed ? execResult(true, `Removed skill ${name}`) : execResult(false, "", NOT_FOUND);
    },

    async skillFiles(_, reference) {
      const { capability, name, path } = fieldsOf(reference);
      // A capability wins over a name or path given with it, and its files come from the
      // organisation copies alone.
      if (typeof capability === "string") {
        const { orgSkillCopyFiles } = await import("./org-copies.ts");
        return orgSkillCopyFiles(roots.desktop.orgSkills, capability);
      }
      const { skillFolderFiles, skillFilesInRoots } = await local();
      const named = typeof name === "string" ? await skillFolderFiles(own, name) : null;
      // The path is tried when the name is absent or finds nothing. An empty list from the name
      // still counts as an answer, since ?? passes on only null or undefined.
      return named ?? (typeof path === "string" ? skillFilesInRoots(enginePlaces, path) : null);
    },

    listSkillsElsewhere: async (_, project) =>
      (await elsewhere()).listSkillsElsewhere(roots, pathText(project)),
    importSkillElsewhere: async (_, found) =>
      (await elsewhere()).importSkillElsewhere(requiredPath(found, "folder"), needs),

    skillDraftState: async (_, path) => (await drafts()).skillDraftState(draftAt(path)),
    async skillDraftSave(_, path, options) {
      const { digest, replace } = fieldsOf(options);
      // The digest goes on unchecked. saveSkillDraft compares it strictly with the copy's digest,
      // so a missing one matches nothing and can't lead to a save.
      const save = { folder, digest, replace: replace === true };
      return (await drafts()).saveSkillDraft(draftAt(path), save);
    },
    skillDraftFiles: async (_, path) => (await draftFiles()).skillDraftFiles(draftAt(path)),
    async skillDraftFile(_, path, file, side) {
      const which = side === "saved" ? "saved" : "draft";
      return (await draftFiles()).skillDraftFile(draftAt(path), rawText(file), which);
    },
  };
}
