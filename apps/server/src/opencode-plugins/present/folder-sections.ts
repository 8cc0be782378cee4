// Tells the agent which folders it has besides its own, and what to do when a folder is refused.
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import { shownName } from "@ombrelay/types/shown-text";
import type { PromptSections } from "../../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import { readProjectFolders } from "../../core/added-folders/read-record.ts";
import { servesChatsWithoutProject } from "../folder-guards/chat-reach.ts";
import { keptCopyPath } from "./copies-before-changes.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

export function createFolderSections({ directory, env, reachOf }: PresentContext): PresentFeature {
  async function projectFolders(): Promise<PromptSections> {
    const folders = await readProjectFolders(directory, env);
    return { projectFolders: listing("project-folders", folders.map(quoted)) };
  }

  async function addedFolders(sessionID: string | undefined): Promise<PromptSections> {
    const { added, copies } = await reachOf(sessionID);
    const onDisk = added.map((folder) =>
      lookPatiently(folder, () => pathOnDisk(folder)).catch(() => folder),
    );
    const lines = (await Promise.all(onDisk)).map((folder) =>
      copies
        ? `${quoted(folder)} (the copy of a changed file has the same relative path in ${quoted(keptCopyPath(copies, folder))})`
        : quoted(folder),
    );
    return { addedFolders: listing("added-folders", lines) };
  }

  return {
    async sections(sessionID) {
      const hasProject = !servesChatsWithoutProject(directory, env);
      const id = hasProject ? "refused-folder-project" : "refused-folder-chat";
      // An unreadable record must not fail the whole turn. The guards report it when a call needs it.
      const folders = await (hasProject ? projectFolders() : addedFolders(sessionID)).catch(
        () => ({}),
      );
      return { refusedFolder: { id, body: PROMPT_SECTIONS[id] }, ...folders };
    },
  };
}

/** A folder's name can hold line breaks, and must not write instructions of its own. */
const quoted = (path: string) => `"${shownName(path)}"`;

/** The section with its list filled in; empty, and so left out, when there is nothing to list. */
function listing(name: "project-folders" | "added-folders", lines: readonly string[]): string {
  const list = lines.map((line) => `- ${line}`).join("\n");
  return list && PROMPT_SECTIONS[name].replace("{{folders}}", () => list);
}
