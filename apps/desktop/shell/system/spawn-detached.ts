import { spawn } from "node:child_process";
import { once } from "node:events";

export type StartProgram = (program: string, args: string[]) => Promise<void>;

/** Starts a program that outlives the app. Resolves once it runs; rejects when it cannot start. */
export const spawnDetached: StartProgram = async (program, args) => {
  // Not with `windowsHide`, which also hides a program's own window, such as an installer's progress.
  const child = spawn(program, args, { detached: true, stdio: "ignore" });
  await once(child, "spawn");
  child.unref();
};
