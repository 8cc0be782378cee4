// Explains a file whose network share, drive or synced folder is away for now.
import { causeChainOf, fieldOf } from "../values/errors.ts";

/**
 * What the systems answer then. Node has no name for some of it, such as a share that was mounted
 * anew, a file that macOS can't fetch from the cloud, and most of what Windows says.
 */
const AWAY =
  /^(?:E(?:HOSTDOWN|HOSTUNREACH|IO|NETDOWN|NETUNREACH|NODEV|NOTCONN|NXIO|REMOTEIO|TIMEDOUT)|UNKNOWN|Unknown system error -\d+)$/;

/** Only a file's failure has a path. A connection's can have the same code. */
export const isOnDriveAway = (failure: unknown): boolean =>
  AWAY.test(String(fieldOf(failure, "code"))) && typeof fieldOf(failure, "path") === "string";

/** Goes on from the path of the file, or of the folder that is missing with all that is in it. */
export const CANT_BE_REACHED =
  "can't be reached now. Connect its drive or network, start the program that syncs its folder, or put it back in its place, then try again";

/** A sentence for the member about the file; undefined when the failure is another one. */
export function driveAwayMessage(failure: unknown): string | undefined {
  const found = causeChainOf(failure).find(isOnDriveAway);
  if (!found) return undefined;
  return `${fieldOf(found, "path")} ${CANT_BE_REACHED}.`;
}
