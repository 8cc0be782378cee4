import { stat } from "node:fs/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { NoAnswer, WAKING_MS } from "@ombrelay/foundation/files/patient-looks";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { scratchDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { realPathOf } from "../../core/added-folders/real-place.ts";
import { pluginPath, shellEnvironment } from "../engine-settings.ts";
import { readChatReach, servesChatsWithoutProject } from "./chat-reach.ts";
import { createFolderGuard, type GuardOptions } from "./folder-guard.ts";
import { createInboxGuard } from "./inbox-guard.ts";
import { createMissingFolderGuard } from "./missing-folder-guard.ts";
import { ownPlacesChecker } from "./own-places.ts";
import { createPlenvoFoldersGuard } from "./plenvo-folders-guard.ts";
import { outside } from "./refusals.ts";
import { type BeforeToolCall, type Guard, readToolCall, spellAsOnDisk } from "./tool-calls.ts";

/** Runs all guards on a tool call and then the steps of `afterwards`. The first that throws ends it. */
export function createGuards(
  options: GuardOptions,
  afterwards: readonly Guard[] = [],
): BeforeToolCall {
  const { directory, env } = options;
  const guards = [
    createMissingFolderGuard(options),
    createFolderGuard(options),
    // Before the next one, whose refusal would send the agent to the app's own screens.
    createInboxGuard(directory, env),
    createPlenvoFoldersGuard(directory, env),
    ...afterwards,
  ];
  const assertAnswers = createDriveCheck(directory);
  const home = pluginPath("OMBRELAY_MEMBER_HOME", env) ?? directory;
  const shell = { home, env: shellEnvironment(env) };
  return async (input, output) => {
    await assertAnswers();
    await spellAsOnDisk(input.tool, output.args, directory, home);
    const call = await readToolCall({ ...input, ...output }, directory, shell);
    for (const guard of guards) await guard?.(call);
  };
}

/**
 * The guards look at the chat's folder synchronously. If its drive went silent during the turn, that
 * would hang the agent in every project. A single look, which all waiting calls share, is several
 * times faster than `assertDriveAnswers`.
 */
function createDriveCheck(directory: string): () => Promise<void> {
  let look: Promise<void> | undefined;
  const forget = () => {
    look = undefined;
  };
  return () => {
    look ??= stat(directory).then(forget, forget);
    const onTimeout = () => {
      throw new NoAnswer(directory, true);
    };
    return firstOf(look, { ms: WAKING_MS, onTimeout });
  };
}

type ChatContext = Pick<GuardOptions, "directory" | "worktree"> & {
  /** For a sub-agent's call, the topmost chat above it. */
  sessionID?: string;
};

/** A tool of the app's own can't use the file, though the agent may have got at it by asking. */
export class OutsideChat extends Error {
  override name = "OutsideChat";
}

/**
 * For the server's routes that act for the agent: returns the real path of a file that a file tool
 * may reach and that is the chat's own. Throws the sentence for the model. `env` is the server's
 * environment overlaid with `enginePlacesEnv`.
 */
export async function guardedPath(
  tool: "read" | "write",
  path: string,
  { directory, worktree, sessionID }: ChatContext,
  env: Environment = process.env,
): Promise<string> {
  const guard = createGuards({ directory, worktree, env });
  const args = { filePath: path };
  await guard({ tool, sessionID }, { args });
  const target = await realPathOf(directory, args.filePath);
  const isWithoutProject = servesChatsWithoutProject(directory, env);
  const { added, copies } = await readChatReach(isWithoutProject ? sessionID : undefined, env);
  if (await ownPlacesChecker(directory, env, added, copies)(target)) return target;
  throw new OutsideChat(outside(target, scratchDirFor(directory, env)));
}
