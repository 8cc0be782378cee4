// Puts the shell together. Nothing here starts the server, the engine or a window: that is left to
// `after-ready.ts`, in the one instance that holds the lock.
import { app } from "electron";
import { wireAppEvents } from "./app-events.ts";
import { registerChannels } from "./channels.ts";
import { beginLaunch } from "./launch.ts";
import { wireParts } from "./parts.ts";

/** Resolves before the runtime is ready; the runtime waits for the entry module to finish. */
export async function startShell(mainFolder: string): Promise<void> {
  process.on("unhandledRejection", (reason) => {
    console.error("[main] unhandled rejection:", reason);
  });
  const parts = await wireParts(beginLaunch(mainFolder));
  registerChannels(parts);
  // The runtime has already handed a second start's command line to the running instance.
  if (parts.launch.hasInstanceLock) wireAppEvents(parts);
  else app.quit();
}
