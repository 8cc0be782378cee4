import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { placesOf } from "../setup/places.ts";

/** Where the model is told to do temporary work. */
export function temporaryFolder(environment: NodeJS.ProcessEnv): string {
  return resolve(environment.TMPDIR || environment.TEMP || environment.TMP || tmpdir());
}

/** Where results that are too long for the model are kept whole. */
export const longAnswersFolder = (environment: NodeJS.ProcessEnv) =>
  join(placesOf(environment).data, "tool-output");
