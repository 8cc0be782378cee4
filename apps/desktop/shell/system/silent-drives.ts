import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { messageOf } from "@ombrelay/foundation/values/errors";

/** A message for the member when the path's drive doesn't answer. Comes before any look at the path. */
export const silenceOf = (path: string): Promise<string | undefined> =>
  assertDriveAnswers(path).then(() => undefined, messageOf);
