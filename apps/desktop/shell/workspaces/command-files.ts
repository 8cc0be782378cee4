// The window's commands for the engine's command files: the member's own, or those in a project.
import { access, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { isExistingDirectory } from "@ombrelay/foundation/files/private-files";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { type Asking, newerTextRefusal, noteShownText } from "@ombrelay/skills/shown-texts";
import type { CommandFileCommands } from "@ombrelay/types/desktop/command-files";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import { trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { replaceOrdinaryFile } from "./ordinary-file.ts";
import { requiredFolder } from "./required-text.ts";
import { utf8TextOf } from "./utf8-text.ts";

/**
 * Matched with its case, and cut off for the name that the window sees: "notes.md" is listed as
 * "notes".
 */
const ENDING = ".md";

/** Brings a YAML reader with it, so it is loaded at first use. */
const loadFormat = () => import("@ombrelay/skills/command-file");

/** Keeps only the characters that can't lead out of the commands folder. */
const sanitizeCommandName = (name: unknown) => trimmedText(name).replace(/[^\w-]/g, "");

export function createCommandFileCommands({
  roots,
}: {
  roots: { member: { commands: string } };
}): Handlers<CommandFileCommands, Asking> {
  // Resolves the commands folder anew for each request, and throws for an unknown scope before any
  // file is touched. `writes` adds the check that the project folder exists.
  async function folderOf(input: unknown, { writes = false } = {}): Promise<string> {
    const fields = fieldsOf(input);
    const scope = trimmedText(fields.scope);
    if (scope === "global") return roots.member.commands;
    if (scope !== "workspace") throw new Error("scope must be 'workspace' or 'global'");
    const project = requiredFolder(fields, "projectDir");
    await assertDriveAnswers(project);
    if (writes) await access(project); // A project whose folder is gone must not get a new one.
    return join(project, ".opencode", "commands");
  }

  const fileOf = async (input: unknown, name: string) =>
    join(await folderOf(input), `${name}${ENDING}`);

  return {
    async opencodeCommandList(_, input) {
      const folder = await folderOf(input);
      // A project without commands has no such folder, and reading it would fail with ENOENT.
      if (!(await isExistingDirectory(folder))) return [];
      // The entry types describe the entries themselves, so a symbolic link is not a file here and
      // is left out of the list.
      return (await readdir(folder, { withFileTypes: true }))
        .filter((entry) => entry.isFile() && entry.name.endsWith(ENDING))
        .map(({ name }) => name.slice(0, -ENDING.length))
        .sort();
    },

    async opencodeCommandRead(asking, input) {
      const name = trimmedText(fieldsOf(input).name);
      // The name must already be in its stripped form, so "../list" is an error and never opens
      // "list.md".
      if (!name || name !== sanitizeCommandName(name)) {
        throw new Error("A valid command name is required");
      }
      const file = await fileOf(input, name);
      const text = utf8TextOf(file, await readFile(file));
      // Noted before parsing, so a file that then fails to parse still counts as shown to this
      // asker.
      noteShownText(file, text, asking);
      return (await loadFormat()).parseOpencodeCommandFile(name, text);
    },

    async opencodeCommandWrite(asking, input) {
      const command = fieldsOf(fieldsOf(input).command);
      const name = sanitizeCommandName(command.name);
      if (!name) throw new Error("command.name is required");
      const file = join(await folderOf(input, { writes: true }), `${name}${ENDING}`);
      // Serialised before the file is looked at, so a command without a usable template throws and
      // leaves the disk as it was.
      const text = (await loadFormat()).serializeCommandFile(command);
      // Any failure to read, not just a missing file, counts as nothing found.
      const found = await readFile(file, "utf8").catch(() => null);
      const newer = newerTextRefusal(file, found, text, asking);
      // A refusal is returned as a failed result with its reason in stderr, not thrown, so a
      // caller has to look at `ok`.
      if (newer) return execResult(false, "", newer);
      await replaceOrdinaryFile(file, text);
      // The text just written is noted too, so that the asker's next save isn't held up by its own
      // earlier one.
      noteShownText(file, text, asking);
      return execResult(true, `Wrote ${file}`);
    },

    async opencodeCommandDelete(_, input) {
      // Unlike Read, this strips the name and goes on with what is left: "/a" deletes "a.md".
      const name = sanitizeCommandName(fieldsOf(input).name);
      if (!name) throw new Error("name is required");
      const file = await fileOf(input, name);
      // With `force`, a file that is already gone still gives a successful result.
      await rm(file, { force: true });
      return execResult(true, `Deleted ${file}`);
    },
  };
}
