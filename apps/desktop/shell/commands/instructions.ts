// The member's instructions to the agent: one file for every folder, and one in each project.
import { access, realpath } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { entryAt, readNamed, unlessMissing } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn, pathKeyOf } from "@ombrelay/foundation/files/paths";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { InstructionCommands, Instructions } from "@ombrelay/types/desktop/member-files";
import { pathText, rawText, trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { utf8TextOf } from "../workspaces/utf8-text.ts";
import { saveMemberFile } from "./member-text-file.ts";

const SECOND_READ_AFTER_MS = 150;

/** The page that asks. */
type Asking = { sender: object };

type Needs = {
  platform: NodeJS.Platform;
  /** The instructions that the engine reads for every folder. */
  agentsFile: string;
  listProjectFolders(): Promise<readonly string[]>;
};

export function createInstructionCommands(needs: Needs): Handlers<InstructionCommands, Asking> {
  // Saves run one at a time, so that the one asked for last is the one that stays.
  const saves = createJobQueue();
  /** Each page's files, with the text that it was shown last or saved itself. */
  const known = new WeakMap<object, Map<string, string>>();

  function textsKnownTo({ sender }: Asking): Map<string, string> {
    const texts = known.get(sender) ?? new Map<string, string>();
    known.set(sender, texts);
    return texts;
  }

  async function read(asking: Asking, path: string): Promise<Instructions> {
    const content = await textAt(path);
    textsKnownTo(asking).set(path, content ?? "");
    return { path, content: content ?? "", exists: content !== undefined };
  }

  async function write(asking: Asking, path: string, content: unknown) {
    const given = rawText(content);
    const text = given === "" || given.endsWith("\n") ? given : `${given}\n`;
    const texts = textsKnownTo(asking);
    const found = await textAt(path);
    // The agent writes here too, and so do colleagues who share the folder.
    if (found && texts.has(path) && ![texts.get(path), text].includes(found)) {
      throw new Error(
        "Not saved: since you opened AGENTS.md here, it was changed in another window or program, by the agent or by a colleague. Copy your text, open the instructions again, and add it there.",
      );
    }
    await saveMemberFile(path, text);
    texts.set(path, text);
    return execResult(true, `Saved instructions to ${path}`);
  }

  return {
    readCustomInstructions: (asking) => read(asking, needs.agentsFile),
    writeCustomInstructions: (asking, content) =>
      saves.run(() => write(asking, needs.agentsFile, content)),
    readProjectInstructions: async (asking, folder) =>
      read(asking, await projectInstructionsFileFor(folder, needs)),
    writeProjectInstructions: (asking, folder, content) =>
      saves.run(async () => {
        const path = await projectInstructionsFileFor(folder, needs);
        await access(dirname(path)); // A project whose folder is gone must not get a new one.
        return write(asking, path, content);
      }),
  };
}

async function textAt(path: string): Promise<string | undefined> {
  const bytes = await readNamed(path).catch(unlessMissing);
  return bytes && utf8TextOf(path, bytes);
}

async function projectInstructionsFileFor(asked: unknown, needs: Needs): Promise<string> {
  const keyOf = (path: string) => pathKeyOf(path, needs.platform);
  async function listed() {
    const keys = (await needs.listProjectFolders()).map(keyOf);
    return [pathText(asked), trimmedText(asked)].find((path) => path && keys.includes(keyOf(path)));
  }
  // Opening a project rewrites the list, and on Windows a read at that moment may find it empty.
  const folder = (await listed()) ?? (await wait(SECOND_READ_AFTER_MS).then(listed));
  if (!folder) throw new Error("That is not one of your folders.");
  await assertDriveAnswers(folder);

  const path = join(resolve(folder), "AGENTS.md");
  await refuseLinkOutsideFolder(path);
  return path;
}

/** A folder that came from somebody else may hold a link to any of the member's files. */
async function refuseLinkOutsideFolder(path: string): Promise<void> {
  const entry = await entryAt(path);
  if (!entry?.isSymbolicLink()) return;
  const folder = await realpath(dirname(path));
  const target = await realpath(path).catch(() => undefined);
  if (target && target !== folder && isOrLiesIn(folder, target)) return;
  throw new Error(
    "This AGENTS.md is a link to a file outside this folder, so it is not opened or saved.",
  );
}
