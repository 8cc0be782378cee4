import type { SecureStorageProbeCommands } from "@ombrelay/types/desktop/sign-in";
import type { Handlers } from "../../bridge/handlers.ts";

/** Lets a test build pretend that the computer has no secure storage. */
export function createSecureStorageProbe(unavailableAtLaunch: boolean) {
  let isUnavailable = unavailableAtLaunch;
  const commands: Handlers<SecureStorageProbeCommands, unknown> = {
    __evalSecureStorageUnavailable(_event, flag) {
      isUnavailable = flag === true;
      return isUnavailable;
    },
  };
  return { isUnavailable: () => isUnavailable, commands };
}
