import { win32 } from "node:path";

/**
 * The path of a program that comes with Windows. Asked for a bare name, Windows looks in the current
 * folder first. That may be a project, which may hold a program of that name from anyone.
 */
export const windowsProgram = (name: string): string =>
  win32.join(process.env["SystemRoot"] || "C:\\Windows", "System32", `${name}.exe`);
