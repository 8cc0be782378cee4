// What the page may ask about the build and the member's folders.

import { join } from "node:path";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { AppCommands } from "@ombrelay/types/desktop/app";
import type { App } from "electron";
import { rawText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";

type Needs = {
  app: Pick<App, "getPath">;
  roots: Pick<Roots, "realHome" | "scratchUserData">;
  env: Environment;
  version: string;
  isDevMode: boolean;
  ranHereBefore: boolean;
};

export function createAppCommands(needs: Needs): Handlers<AppCommands, unknown> {
  const { app, roots, env } = needs;
  return {
    appBuildInfo: () => ({
      version: needs.version,
      gitSha: appVariable("OMBRELAY_GIT_SHA", env) ?? null,
      buildEpoch: appVariable("OMBRELAY_BUILD_EPOCH", env) ?? null,
      ombrelayDevMode: needs.isDevMode,
    }),
    // The engine's folders are rebuilt at each of its starts, so there is no cache to remove.
    resetOpencodeCache: () => ({ removed: [], missing: [], errors: [] }),
    __homeDir: () => roots.realHome,
    __documentsDir() {
      const inHome = join(roots.realHome, "Documents");
      // The system would name the real member's folder, which a scratch run must leave alone.
      if (roots.scratchUserData) return inHome;
      try {
        return app.getPath("documents");
      } catch {
        return inHome;
      }
    },
    __ranHereBefore: () => needs.ranHereBefore,
    __joinPath: (_event, ...parts) => join(...parts.map(rawText)),
  };
}
