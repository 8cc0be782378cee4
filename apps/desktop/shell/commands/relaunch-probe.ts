import type { RelaunchProbeCommands } from "@ombrelay/types/desktop/app";
import type { Session } from "electron";
import type { Handlers } from "../bridge/handlers.ts";

/** Long enough for the result to reach the page. */
const RELAUNCH_DELAY_MS = 150;

type Needs = {
  /** The partition of the app windows. */
  session(): Pick<Session, "flushStorageData">;
  relaunch(): void;
};

/** Lets a test flow start the app again with what its page has stored. */
export const createRelaunchProbe = (needs: Needs): Handlers<RelaunchProbeCommands, unknown> => ({
  __evalRelaunch() {
    try {
      needs.session().flushStorageData();
    } catch {
      // The ordinary quit writes the storage out too.
    }
    setTimeout(needs.relaunch, RELAUNCH_DELAY_MS);
    return { ok: true };
  },
});
