import { accessSync, constants, mkdirSync } from "node:fs";

/** Makes a folder that the app can't do without, and throws unless this user can work in it. */
export function requireFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  accessSync(folder, constants.R_OK | constants.W_OK | constants.X_OK);
}
