/** The texts every agent is given besides its own prompt. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Config } from "./config-file.ts";
import type { Places } from "./places.ts";

/** The member's own `AGENTS.md`, the project's, and the files the configuration names. */
export async function readInstructions(config: Config, places: Places, folders: string[]) {
  const files = [
    ...(places.setupFolder ? [join(places.setupFolder, "AGENTS.md")] : []),
    ...folders.map((folder) => join(folder, "AGENTS.md")),
    ...(config.instructions ?? []),
  ];
  const texts = [...new Set(files)].map(async (file) => {
    const text = await readFile(file, "utf8").catch((error) => {
      if (error.code !== "ENOENT")
        console.error(`The instructions in ${file} can't be read.`, error);
      return "";
    });
    return text.trim() && `Instructions from ${file}:\n${text.trim()}`;
  });
  return (await Promise.all(texts)).filter((text) => text !== "");
}
