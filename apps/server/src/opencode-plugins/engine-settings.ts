// The settings that the plugins read from the engine's environment. HOME and the like are no help,
// since there they point at the engine's own folders.

import { basename } from "node:path";
import type { PlenvoFolders } from "@ombrelay/foundation/layout/own-folders";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { asTextList } from "@ombrelay/foundation/values/texts";
import { SHELL_RESTORE_ENV } from "../agent/environment/engine-variables.ts";

/** The refusal of every guarded call when the engine lacks a setting that the guards need. */
export const MISSING_FOLDER_SETTINGS =
  "Brivane Plenvo started the engine without its folder settings, so this was not done. Tell the member to restart Brivane Plenvo.";

export const PLUGIN_PATH_ENV_NAMES = ["OMBRELAY_SKILLS_ROOT", "OMBRELAY_MEMBER_HOME"] as const;

const reported = new Set<string>();

/**
 * A path that the server sets. A missing one is logged once and never thrown, since the engine
 * would drop the whole plugin with its guards. The calls that need the path are refused instead.
 */
export function pluginPath(
  name: (typeof PLUGIN_PATH_ENV_NAMES)[number],
  env: Environment = process.env,
): string | undefined {
  const path = environmentValue(env, name);
  if (path === undefined && !reported.has(name)) {
    reported.add(name);
    console.error(
      `${name} is not set: the server sets it when it starts the engine. Restart Brivane Plenvo.`,
    );
  }
  return path;
}

/** What shell commands get back of the member's own environment. */
export function memberShellValues(env: Environment = process.env): Record<string, string> {
  const values = jsonIn(env[SHELL_RESTORE_ENV]);
  if (!isRecord(values)) return {};
  const texts = Object.entries(values).filter(([, value]) => typeof value === "string");
  return Object.fromEntries(texts) as Record<string, string>;
}

/**
 * The environment of the agent's shell commands, as far as the guards need it to expand variables.
 */
export const shellEnvironment = (env: Environment = process.env): Environment => ({
  ...env,
  ...memberShellValues(env),
});

/**
 * The engine cuts a tool's long answer, and tells the agent in which file of this folder the whole of it
 * is. That is often one line, of which the read tool shows only the start, so that commands read it, too.
 */
export const longAnswersOf = ({ agentReadable }: PlenvoFolders): string[] =>
  agentReadable.filter((folder) => basename(folder) === "tool-output");

const FOLDER_LISTS = ["protected", "agentArea", "agentWritable", "agentReadable", "secrets"];

/** The app's own folders; none when the engine wasn't started in them. */
export function readPlenvoFolders(env: Environment): PlenvoFolders | "unreadable" | undefined {
  const text = environmentValue(env, "OMBRELAY_PLENVO_FOLDERS");
  if (text === undefined) return undefined;
  const folders = jsonIn(text);
  const isWhole = FOLDER_LISTS.every((name) => asTextList(fieldsOf(folders)[name]));
  return isWhole ? (folders as PlenvoFolders) : "unreadable";
}
