// The window's commands for the engine's command files: the member's own, or those in a project.
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isExistingDirectory } from "@ombrelay/foundation/files/private-files";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { CommandFileCommands } from "@ombrelay/types/desktop/command-files";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import { trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { replaceOrdinaryFile } from "./ordinary-file.ts";
import { requiredText } from "./required-text.ts";

const ENDING = ".md";

/** Brings a YAML reader with it, so it is loaded at first use. */
const loadFormat = () => import("@ombrelay/skills/command-file");

/** Keeps only the characters that can't lead out of the commands folder. */
const sanitizeCommandName = (name: unknown) => trimmedText(name).replace(/[^\w-]/g, "");

export function createCommandFileCommands({
  roots,
}: {
  roots: { member: { commands: string } };
}): Handlers<CommandFileCommands, unknown> {
  function folderOf(input: unknown): string {
    const fields = fieldsOf(input);
    const scope = trimmedText(fields.scope);
    if (scope === "global") return roots.member.commands;
    if (scope !== "workspace") throw new Error("scope must be 'workspace' or 'global'");
    return join(requiredText(fields, "projectDir"), ".opencode", "commands");
  }

  const fileOf = (input: unknown, name: string) => join(folderOf(input), `${name}${ENDING}`);

  return {
    async opencodeCommandList(_, input) {
      const folder = folderOf(input);
      if (!(await isExistingDirectory(folder))) return [];
      return (await readdir(folder, { withFileTypes: true }))
        .filter((entry) => entry.isFile() && entry.name.endsWith(ENDING))
        .map(({ name }) => name.slice(0, -ENDING.length))
        .sort();
    },

    async opencodeCommandRead(_, input) {
      const name = trimmedText(fieldsOf(input).name);
      if (!name || name !== sanitizeCommandName(name)) {
        throw new Error("A valid command name is required");
      }
      const text = await readFile(fileOf(input, name), "utf8");
      return (await loadFormat()).parseOpencodeCommandFile(name, text);
    },

    async opencodeCommandWrite(_, input) {
      const command = fieldsOf(fieldsOf(input).command);
      const name = sanitizeCommandName(command.name);
      if (!name) throw new Error("command.name is required");
      const file = fileOf(input, name);
      await replaceOrdinaryFile(file, (await loadFormat()).serializeCommandFile(command));
      return execResult(true, `Wrote ${file}`);
    },

    async opencodeCommandDelete(_, input) {
      const name = sanitizeCommandName(fieldsOf(input).name);
      if (!name) throw new Error("name is required");
      const file = fileOf(input, name);
      await rm(file, { force: true });
      return execResult(true, `Deleted ${file}`);
    },
  };
}
