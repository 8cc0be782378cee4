import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { messageOf } from "@ombrelay/foundation/values/errors";

/** A share that wasn't used for a while is connected again first, and a disk that slept starts. */
const WAKING_MS = 5000;

/** A message for the member when the path's drive doesn't answer. Comes before any look at the path. */
export const silenceOf = (path: string): Promise<string | undefined> =>
  assertDriveAnswers(path, WAKING_MS).then(() => undefined, messageOf);
