// The member's skills and commands that an import changes, and the engine files it brings.
import { mkdir } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { entriesIfPresent, unlessMissing } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { skillFoldersIn } from "@ombrelay/skills/skill-folders";
import {
  buildCommandContent,
  findCommandFiles,
  listCommands,
  removeCommandFile,
  upsertCommand,
} from "../../agent/skills/commands.ts";
import {
  buildSkillContent,
  deleteSkillAt,
  listSkillsInDir,
  type SkillToSave,
  upsertSkill,
} from "../../agent/skills/store.ts";
import { resolveRealChildPath } from "../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import { projectCommandsDir, projectSkillsDir } from "../../core/workspaces/chat-folders.ts";
import type { ImportedCommand, Section } from "./payload.ts";
import { MISSING, type PlannedChange, stateOfFile, textState } from "./planned-change.ts";
import type { PlannedPortableFile } from "./portable-files.ts";

/** The skills folder's watcher takes care of rebuilding the engine's copies. */
export async function planSkills({
  content: skills,
  replaces,
}: Section<SkillToSave[]>): Promise<PlannedChange[]> {
  const folder = projectSkillsDir();
  const listed = await listSkillsInDir(folder);
  const changes: PlannedChange[] = [];
  for (const skill of skills) {
    // A save finds the skill by its name, whatever its folder is called.
    const known = listed.find(({ name }) => name === skill.name)?.path;
    // A skill "notes" that lives in the folder "old-notes" is rewritten there; a second folder
    // "notes" would leave two skills of one name.
    const path = known ?? join(folder, skill.name, "SKILL.md");
    // Planning writes nothing: `before` and `after` only describe the file, and the write waits in
    // `make`.
    changes.push({
      kind: "skill",
      label: skill.name,
      absolutePath: path,
      before: await stateOfFile(path),
      after: textState(buildSkillContent(skill).content),
      make: () => upsertSkill(folder, skill, known, { wasShown: true }),
    });
  }
  // Only a replacing section goes on to removals. With an empty list, that plans the removal of
  // every skill folder directly below `folder`.
  if (!replaces) return changes;

  // Must be taken before the loop below adds removals. Here each `absolutePath` is a SKILL.md, so
  // its parent is the skill's folder; a removal's `absolutePath` is the folder itself.
  const kept = changes.map(({ absolutePath }) => dirname(absolutePath));
  // A skills folder that doesn't exist yet has nothing to remove.
  const folders = (await skillFoldersIn(folder).catch(unlessMissing)) ?? [];
  for (const old of folders.sort()) {
    // A skill at "group/a" has "group" as its parent rather than `folder`, so an import leaves it
    // in place even when it replaces.
    const isInGroup = dirname(old) !== folder;
    if (isInGroup || kept.includes(old)) continue;
    const skillMd = join(old, "SKILL.md");
    changes.push({
      kind: "skill",
      label: basename(old),
      absolutePath: old,
      before: await stateOfFile(skillMd),
      after: MISSING,
      make: () => deleteSkillAt(folder, skillMd),
    });
  }
  return changes;
}

/**
 * Plans the writes first and then, for a replacing section, the removals. Unlike the skills, each
 * change carries the `reload` that tells which command was updated or removed.
 */
export async function planCommands({
  content: commands,
  replaces,
}: Section<ImportedCommand[]>): Promise<PlannedChange[]> {
  const changes: PlannedChange[] = [];
  const reload = (name: string, action: "updated" | "removed", path: string) =>
    ({ reason: "commands", trigger: { type: "command", name, action, path } }) as const;
  const fileOf = await findCommandFiles();
  const listed = await listCommands();
  // `isWholeFile` is split off because it describes the import and is no part of the command that
  // gets saved.
  for (const { isWholeFile, ...imported } of commands) {
    const { name } = imported;
    // What the document can't say of a command stays as the member has set it.
    const own = isWholeFile ? undefined : listed.find((one) => one.name === name);
    // If the document names no model and the member's command has one, that one stays. For a whole
    // file `own` is undefined, so a setting it lacks is really absent. The last `?? undefined`
    // turns a null model into undefined.
    const command = {
      ...imported,
      agent: imported.agent ?? own?.agent,
      model: imported.model ?? own?.model ?? undefined,
      subtask: imported.subtask ?? own?.subtask,
    };
    const path = fileOf(name);
    changes.push({
      kind: "command",
      label: name,
      absolutePath: path,
      before: await stateOfFile(path),
      after: textState(buildCommandContent(command).content),
      reload: reload(name, "updated", path),
      // Saves the same merged `command` from which `after` was built, so the plan shows the
      // settings that were carried over.
      make: () => upsertCommand(command, { wasShown: true }),
    });
  }
  if (!replaces) return changes;

  const folder = projectCommandsDir();
  // Commands are matched by file path, not by name, and the list is taken before any removal joins
  // `changes`.
  const kept = changes.map(({ absolutePath }) => absolutePath);
  const entries = await entriesIfPresent(folder);
  // Folders and files of other types are never planned for removal.
  const files = entries.filter((entry) => entry.isFile() && entry.name.endsWith(".md"));
  // Sorted, so that the plan doesn't depend on the order in which the folder is listed.
  for (const path of files.map(({ name }) => join(folder, name)).sort()) {
    if (kept.includes(path)) continue;
    const name = basename(path, ".md");
    changes.push({
      kind: "command",
      label: name,
      absolutePath: path,
      before: await stateOfFile(path),
      after: MISSING,
      reload: reload(name, "removed", path),
      make: () => removeCommandFile(path),
    });
  }
  return changes;
}

/** Adds the files and removes none. */
export const planFiles = ({ content: files }: Section<PlannedPortableFile[]>) =>
  Promise.all(
    files.map(async ({ path, content, absolutePath }): Promise<PlannedChange> => {
      // Decides which part of the engine is reloaded: a path below ".opencode/agents/" reloads the
      // agents, and any other path the plugins.
      const isAgent = path.startsWith(".opencode/agents/");
      const trigger = { name: basename(path), action: "updated", path: absolutePath } as const;
      return {
        kind: "file",
        label: path,
        absolutePath,
        path,
        before: await stateOfFile(absolutePath),
        after: textState(content),
        reload: isAgent
          ? { reason: "agents", trigger: { type: "agent", ...trigger } }
          : { reason: "plugins", trigger: { type: "plugin", ...trigger } },
        async make() {
          // An earlier file of the same document may be in the way by now.
          await stateOfFile(absolutePath);
          const folder = serverRoots().agent.plugins;
          // Resolved when the change is made, not when it is planned, since the folders on the way
          // may have changed in between. The path is made relative first because the resolver
          // takes a root and a path below it.
          const real = await resolveRealChildPath(folder, relative(folder, absolutePath));
          // The folders are made along the resolved path, so this has to follow the check above.
          await mkdir(dirname(real), { recursive: true });
          await replaceFile(real, content);
        },
      };
    }),
  );
