// The table of desktop commands. Its type makes a command of the map without a handler an error.
import type { DesktopCommandMap } from "@ombrelay/types/desktop/commands";
import { app, session } from "electron";
import type { Handlers } from "../bridge/handlers.ts";
import { createAppCommands } from "../commands/app-commands.ts";
import { createRelaunchProbe } from "../commands/relaunch-probe.ts";
import type { Parts } from "./parts.ts";

/**
 * Joins the command tables of the parts by object spread, so where two tables hold the same name,
 * the later one wins.
 */
export function commandTableOf(parts: Parts) {
  const { launch, earlierRuns } = parts;
  const desktopCommandHandlers: Handlers<DesktopCommandMap> = {
    ...createAppCommands({ ...launch, app, ranHereBefore: earlierRuns.ranHereBefore }),
    ...parts.workspaces.commands,
    ...parts.runtime.commands,
    ...parts.reset.commands,
    ...parts.system.commands,
    ...parts.skills.commands,
    ...parts.scheduledTasks.commands,
    ...parts.windows.commands,
    ...parts.menu.commands,
    ...parts.browser.commands,
    ...parts.uiControl.commands,
  };
  // These are added outside the typed table, so the check against the command map doesn't cover
  // them. Spreading `undefined` or `false` adds nothing: outside dev mode the last entry is
  // `false`, and the relaunch probe isn't added.
  return {
    ...desktopCommandHandlers,
    ...parts.system.probes?.commands,
    ...parts.account.probeCommands,
    ...(launch.isDevMode &&
      createRelaunchProbe({ session: () => session.defaultSession, relaunch: launch.relaunch })),
  };
}
