// "Open with": runs only applications that the member was shown in a list before.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { givenPath, pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { splitCommandLine } from "./desktop-entry.ts";
import { silenceOf } from "./silent-drives.ts";
import { type StartProgram, spawnDetached } from "./spawn-detached.ts";

type Needs = {
  platform: NodeJS.Platform;
  /** Runs a program to its end; rejects when it fails. */
  runProgram?(program: string, args: string[]): Promise<unknown>;
  startProgram?: StartProgram;
};

export function createOpenWithApp({
  platform,
  runProgram = promisify(execFile),
  startProgram = spawnDetached,
}: Needs) {
  const offered = new Set<string>();

  function launch(appPath: string, file: string) {
    if (platform === "darwin") return runProgram("open", ["-a", appPath, file]);
    const [program, ...args] = splitCommandLine(appPath);
    if (!program) throw new Error("The application's command line names no program.");
    return startProgram(program, [...args, file]);
  }

  return {
    offer(appPath: string): void {
      offered.add(appPath);
    },

    /** Returns nothing when the application ran, otherwise a message for the member. */
    async open(file: string, appPath: string): Promise<string | undefined> {
      if (!file || !appPath) return "Target and app path are required.";
      // The application could read anything else as an option or an address.
      if (!file.startsWith("/")) return "Open with needs the full path of a file.";
      if (!offered.has(appPath)) return "That application was not offered for this file.";
      const silence = await silenceOf(file);
      if (silence) return silence;
      try {
        await launch(appPath, await pathOnDisk(await givenPath(file)));
        return undefined;
      } catch (error) {
        return `The application couldn't be started. Choose another one. (${messageOf(error)})`;
      }
    },
  };
}
