/*
 * Creates the workspace store and the commands on it, and settles which cloud addresses the app
 * uses. One store serves the commands and the callers, so both see the same workspaces. The two
 * address functions look up their value when called, not at wiring time.
 */
import {
  BUILD_TESSEL_API_URL,
  BUILD_VANTOR_BASE_URL,
} from "@ombrelay/foundation/build/build-settings";
import { resolveVantorBaseUrl } from "@ombrelay/foundation/build/cloud-addresses";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { app, dialog } from "electron";
import { createCommandFileCommands } from "../workspaces/command-files.ts";
import { createWorkspaceCommands } from "../workspaces/commands.ts";
import { createWorkspaceStore } from "../workspaces/store.ts";
import type { Launch } from "./launch.ts";

export type Workspaces = ReturnType<typeof wireWorkspaces>;

export function wireWorkspaces({ roots, isDevMode, internetFetch }: Launch) {
  // Outside development this is true and the switch isn't even asked. In development the switch
  // alone decides. The result is used both as the default and as the forced value.
  const requireSignin = !isDevMode || trustSwitch.forceSignin();
  const store = createWorkspaceStore({
    app,
    roots,
    defaultVantorBaseUrl: resolveVantorBaseUrl({ baked: BUILD_VANTOR_BASE_URL }),
    defaultRequireSignin: requireSignin,
    forceRequireSignin: requireSignin,
    fetch: internetFetch,
    // Shown without a parent window, as none is at hand here.
    showMessageBox: (options) => dialog.showMessageBox(options),
  });
  return {
    store,
    /** Read at each call, so that a changed bootstrap configuration applies at once. */
    configuredVantorBaseUrl: () => store.readDesktopBootstrapConfigSync().baseUrl,
    // The switch wins when it is set; only null or undefined falls back to the address built in.
    configuredTesselApiUrl: () => trustSwitch.tesselApiUrl() ?? BUILD_TESSEL_API_URL,
    commands: {
      ...createWorkspaceCommands({ workspaceStore: store, roots }),
      ...createCommandFileCommands({ roots }),
    },
  };
}
