import { IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import type { Environment } from "@ombrelay/foundation/process/environment-values";

export type GateFacts = {
  roots: { scratchUserData: boolean };
  /** The app id that this run goes by. */
  identity: string;
  isPackaged: boolean;
  env: Environment;
};

/** Only the installed app touches the member's old data. Its other builds have to be told to. */
export function moveAllowed(
  { roots, identity, isPackaged, env }: GateFacts,
  appId: string = IDENTITIES.normal.appId,
): boolean {
  if (identity !== appId && identity !== `${appId}.dev`) return false;
  const isInstalled = identity === appId && isPackaged && !roots.scratchUserData;
  return isInstalled || appVariable("OMBRELAY_MOVE_OPT_IN", env) === "1";
}
