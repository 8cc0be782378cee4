/** Keeps what was published from one run of the cloud to the next. */
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { deserialize, serialize } from "node:v8";
import type { SavedArtifacts } from "./store.ts";

/** The port is part of every link that was handed out. */
type Saved = { port: number; artifacts: SavedArtifacts };

export const readSaved = (file: string | undefined): Saved | undefined =>
  file && existsSync(file) ? deserialize(readFileSync(file)) : undefined;

export function writeSaved(file: string, saved: Saved) {
  writeFileSync(`${file}.tmp`, serialize(saved));
  renameSync(`${file}.tmp`, file);
}
