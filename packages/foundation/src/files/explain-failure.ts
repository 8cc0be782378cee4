// What the member can do about a failure, where they can do something.
import { messageOf } from "../values/errors.ts";
import { DISK_FULL_MESSAGE, isDiskFull } from "./disk-full.ts";
import { driveAwayMessage } from "./drive-away.ts";
import { refusedAccessMessage } from "./refused-access.ts";
import { wrongKindMessage } from "./wrong-kind.ts";

/** What the member can do something about, as a code and a sentence. */
export function memberCanMend(failure: unknown): { code: string; message: string } | undefined {
  if (isDiskFull(failure)) return { code: "disk_full", message: DISK_FULL_MESSAGE };
  const refused = refusedAccessMessage(failure);
  if (refused !== undefined) return { code: "access_refused", message: refused };
  const away = driveAwayMessage(failure);
  if (away !== undefined) return { code: "drive_away", message: away };
  const wrongKind = wrongKindMessage(failure);
  return wrongKind === undefined ? undefined : { code: "wrong_kind", message: wrongKind };
}

/** The failure's message for the member. What they can mend comes first. */
export function explainFailure(failure: unknown, message = messageOf(failure)): string {
  const mendable = memberCanMend(failure);
  // The details stay, since they may say what the failure left behind.
  return mendable ? `${mendable.message} (${message})` : message;
}
