// The errors for a page or a folder that couldn't be read for publishing.

import { UnreadableFileError } from "../../core/artifacts/granted-file.ts";
import { onlyInsideWorkspace } from "../../core/artifacts/targets.ts";
import type { ApiError } from "../../core/http/errors.ts";
import { artifactError, notAFileError, notFoundError, overVersionMessage } from "./failures.ts";

/** `limit` is what a version may hold, which a page that is too large is told. */
export function fileReadFailure(error: unknown, relative: string, limit: number): ApiError {
  // For failures that a second attempt may get past: they share the 409 status and the advice to
  // try again.
  const changed = (what: string) =>
    artifactError(409, "file_changed", `${relative} ${what}. Try again.`);
  // An error of another type has no `reason` to go by, so it is treated as a passing one.
  if (!(error instanceof UnreadableFileError)) return changed("could not be read");
  const { reason, message, size } = error;
  // There is no default case. Under strict null checks a new reason without a case fails to
  // compile, as the function must return an `ApiError`.
  switch (reason) {
    case "too-large": {
      const sentence = overVersionMessage("The page", size, limit);
      return artifactError(413, "artifact_too_large", sentence, { limit, size });
    }
    case "not-a-file":
      return notAFileError(relative);
    case "outside":
      return artifactError(400, "outside_workspace", onlyInsideWorkspace("file"));
    // Here `message` continues a sentence that begins with the path, so it must read as a
    // predicate. `folderSentence` below uses it as a full sentence.
    case "hard-linked": {
      const sentence = `${relative} ${message}, so it is not published. Copy it to a new file and publish that.`;
      return artifactError(400, "hard_linked", sentence);
    }
    case "gone":
      return notFoundError("file", relative);
    case "unreadable":
      return artifactError(403, "file_unreadable", `${relative} ${message}.`);
    case "link":
      return changed("was replaced by a link while it was read");
    case "changed":
      return changed(`${message} while it was read`);
  }
}

/**
 * Every folder failure has the same status and code; only the sentence tells the causes apart.
 */
export const folderReadFailure = (error: unknown): ApiError =>
  artifactError(409, "folder_changed", folderSentence(error));

function folderSentence(error: unknown): string {
  if (!(error instanceof UnreadableFileError))
    return "The folder changed while it was read. Try again.";
  // No advice to try again is added here, unlike for the remaining reasons, which are put down to
  // something changing the folder.
  if (error.reason === "unreadable") return error.message;
  if (error.reason === "hard-linked")
    return `${error.message} Copy it to a new file, or leave it out.`;
  return `${error.message} Try again when nothing is changing it.`;
}
