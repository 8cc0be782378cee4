import { accessSync, constants } from "node:fs";
import { isAbsolute } from "node:path";
import type { IPty, IPtyForkOptions } from "@lydell/node-pty";

export type PseudoTerminal = Pick<
  IPty,
  "write" | "resize" | "kill" | "pause" | "resume" | "onData" | "onExit"
>;
export type SpawnTerminal = (shell: string, options: IPtyForkOptions) => PseudoTerminal;

/** Loads the native module, which most runs never need. The function throws for a missing shell. */
export async function loadSpawnTerminal(): Promise<SpawnTerminal> {
  const { spawn } = await import("@lydell/node-pty");
  return (shell, options) => {
    // On macOS and Linux the library reports a missing shell only as a terminal that ends at once.
    if (isAbsolute(shell)) accessSync(shell, constants.X_OK);
    return spawn(shell, [], options);
  };
}
