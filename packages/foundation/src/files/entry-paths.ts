// Paths of listed entries. On Linux a name may be any bytes, as an unpacked archive may bring it, and
// as text it names no file.
import { isUtf8 } from "node:buffer";
import { join } from "node:path";

export type EntryPath = string | Buffer;

/** `name` is one that `readdir` gave with `encoding: "buffer"`. Stays text wherever that will do. */
export function entryPath(folder: EntryPath, name: Buffer): EntryPath {
  if (typeof folder === "string" && isUtf8(name)) return join(folder, name.toString());
  return Buffer.concat([typeof folder === "string" ? Buffer.from(folder) : folder, SLASH, name]);
}

const SLASH = Buffer.from("/");
