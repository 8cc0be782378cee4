// Where each entry of a workspace archive goes. Nothing goes into the project's own folder, since the
// engine reads no settings from there.
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { CONFIG_FILE_NAME, CONFIG_FOLDER_NAME, isSecretName } from "./contents.ts";

const RECORD_NAME = `${CONFIG_FOLDER_NAME}/ombrelay.json`;

/** Throws unless every entry that matters has a safe name and a place. */
export function planImport<Entry extends { name: string }>(entries: Entry[], roots: Roots) {
  const named = entries.filter(({ name }) => !name.endsWith("/"));
  if (!named.every(({ name }) => isSafeArchivePath(name))) {
    throw new Error("Archive contains an unsafe path");
  }
  const wanted = named.filter(({ name }) => isConfigName(name) && !isSecretName(name));
  const files: { entry: Entry; path: string; isPlugin: boolean }[] = [];
  const refused: string[] = [];
  for (const entry of wanted.filter(({ name }) => name !== RECORD_NAME)) {
    const place = ownDestination(entry.name, roots);
    if (place) files.push({ entry, ...place });
    else refused.push(entry.name);
  }
  if (refused.length > 0) {
    throw new Error(
      `${APP_IDENTITY.displayName} cannot import these files from the archive, because it has no place the agent reads them from: ${refused.join(", ")}`,
    );
  }
  if (wanted.length === 0) throw new Error("Archive is missing .opencode config");
  return { files, record: wanted.findLast(({ name }) => name === RECORD_NAME) };
}

const isConfigName = (name: string) =>
  name === CONFIG_FILE_NAME || name.startsWith(`${CONFIG_FOLDER_NAME}/`);

const isSafeArchivePath = (name: string) =>
  !/^[a-z]:/i.test(name) && name.split(/[\\/]/).every((part) => part !== "" && part !== "..");

function ownDestination(name: string, { member, agent }: Roots) {
  const [, kind = "", ...rest] = name.split(/[\\/]/);
  const folder = new Map([
    ["skills", member.skills],
    ["commands", member.commands],
    ["agents", join(agent.plugins, "agents")],
    ["plugins", join(agent.plugins, "plugins")],
  ]).get(kind);
  // A name that ends in "." would put a file where a folder belongs.
  if (!folder || rest.length === 0 || rest.at(-1) === ".") return undefined;
  return { path: join(folder, ...rest), isPlugin: kind === "plugins" };
}
