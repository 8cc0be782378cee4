import fs from "node:fs";
import disk from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { isOrLiesIn } from "../files/paths.ts";

const LOOKS = ["access", "lstat", "open", "readdir", "readlink", "realpath", "stat"] as const;
type Look = (path: string, ...more: unknown[]) => Promise<unknown>;

/** Until it is disposed of, the folder lies on a drive that doesn't answer: no look at it ends. */
export function silenceDrive(folder: string): Disposable & { held: string[] } {
  const usual = { ...disk };
  const held: string[] = [];
  for (const name of LOOKS) {
    const look = usual[name] as Look;
    const silent: Look = (path, ...more) => {
      if (!isOrLiesIn(folder, String(path))) return look(path, ...more);
      held.push(`${name} ${path}`);
      return new Promise(() => {});
    };
    Object.assign(disk, { [name]: silent });
  }
  // This one would hold the whole thread, and the test with it, so it fails and is only noted.
  const { lstatSync } = fs;
  const noted = (path: string, ...more: []) => {
    if (!isOrLiesIn(folder, String(path))) return lstatSync(path, ...more);
    held.push(`lstatSync ${path}`);
    throw new Error(`${path} is silent`);
  };
  Object.assign(fs, { lstatSync: noted });
  syncBuiltinESMExports();
  return {
    /** Each holds one of the threads that do all file work. */
    held,
    [Symbol.dispose]() {
      Object.assign(disk, usual);
      Object.assign(fs, { lstatSync });
      syncBuiltinESMExports();
    },
  };
}
