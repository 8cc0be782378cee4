import type { ShellChannels } from "@ombrelay/types/desktop/app";
import type { OpenExternalResult } from "@ombrelay/types/desktop/system";
import type { Handlers } from "./handlers.ts";

type Needs = {
  openExternalUrl(url: string): Promise<OpenExternalResult>;
  relaunch(): Promise<void>;
};

export const createShellChannels = (needs: Needs): Handlers<ShellChannels, unknown> => ({
  "ombrelay:shell:openExternal"(_event, given) {
    const url = typeof given === "string" ? given.trim() : "";
    return url ? needs.openExternalUrl(url) : { ok: false, error: "empty url" };
  },
  "ombrelay:shell:relaunch": () => needs.relaunch(),
});
