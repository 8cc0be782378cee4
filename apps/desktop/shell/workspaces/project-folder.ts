// A new project gets a new, empty folder in one fixed place in the member's home folder.
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { rawText } from "../bridge/arguments.ts";

export const PROJECTS_FOLDER_NAME = "Brivane Zuza Projects";

const MAX_NAME_LENGTH = 80;
const MAX_ATTEMPTS = 99;
const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9])(?:\.|$)/i;

/** The member's name for a project as a folder name that every system allows and none hides. */
export function projectFolderName(name: unknown): string {
  const safe = rawText(name)
    .replace(/[<>:"/\\|?*\u0000-\u001f\s]+/g, " ")
    .replace(/^[. ]+/, "")
    .slice(0, MAX_NAME_LENGTH)
    // The cut may have halved a character, and Windows would drop dots and spaces at the end.
    .replace(/[. \p{Surrogate}]+$/u, "");
  return safe && !WINDOWS_DEVICE_NAME.test(safe) ? safe : "Project";
}

/** Returns the new folder's path. A name that is taken gets the next free number. */
export async function createProjectFolder({ homedir, name }: { homedir: string; name: unknown }) {
  const projects = join(homedir, PROJECTS_FOLDER_NAME);
  await mkdir(projects, { recursive: true });
  const base = projectFolderName(name);
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
    const folder = join(projects, attempt === 1 ? base : `${base} ${attempt}`);
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if (errorCodeOf(error) !== "EEXIST") throw error;
    }
  }
  throw new Error(`There are too many folders called ${base}.`);
}
