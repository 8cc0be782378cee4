// The cloud's refusals of a read, as sentences that the model can relay.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { CloudAnswer } from "../../../core/desktop-slots/artifacts-port.ts";
import type { ApiError } from "../../../core/http/errors.ts";
import { notRespondingError, READ_WORDS, rateLimitedError } from "../cloud-answers.ts";
import { artifactError } from "../failures.ts";
import { NAME_LIMIT } from "./record-lines.ts";
import { oneLine } from "./visible-text.ts";

export const NOT_OFFERED_READ_MESSAGE =
  "Reading artifacts isn't available on this organization's server right now; nothing was read.";

/** One sentence for both cases, so that no id is confirmed across organisations. */
const NOT_FOUND =
  "No artifact with that id was found. It may not exist, or it may belong to an organization you are not in.";
const WITHDRAWN =
  "That artifact was withdrawn by its owner or an administrator, and is gone for good.";

/**
 * The name is empty when the cloud gives none, so callers must test it before they put it in a
 * sentence. Only a literal true counts as having left.
 */
export function ownerOf(owner: unknown) {
  const { name, left } = fieldsOf(owner);
  return { name: oneLine(name, NAME_LIMIT), hasLeft: left === true };
}

/**
 * The status picks the refusal, and the body only refines 403 and 404. Every status not listed, a
 * success included, ends as "not responding", so this is meant for answers already known to be
 * refusals.
 */
export function refusalOf({ status, json }: CloudAnswer): ApiError {
  const { error, owner } = fieldsOf(json);
  switch (status) {
    case 401:
      return artifactError(401, "not_signed_in", READ_WORDS.signedOut);
    case 403:
      // The owner is passed on only with the artifact's own error code; any other 403 gives the
      // bare sentence.
      return forbiddenError(error === "artifact_forbidden" ? owner : undefined);
    case 404:
      // A cloud without artifact routes gives a 404 too, but not this body.
      return error === "artifact_not_found"
        ? artifactError(404, error, NOT_FOUND)
        : artifactError(503, "artifacts_not_offered", NOT_OFFERED_READ_MESSAGE);
    case 410:
      return artifactError(410, "artifact_withdrawn", WITHDRAWN);
    case 429:
      return rateLimitedError({});
    default:
      return notRespondingError();
  }
}

/**
 * A name takes precedence over having left: an owner called Ada who left still gives "; it belongs
 * to Ada". With neither, the sentence ends after "this artifact".
 */
function forbiddenError(owner: unknown): ApiError {
  const { name, hasLeft } = ownerOf(owner);
  const withoutName = hasLeft ? "; its owner has left the organization" : "";
  const reason = name ? `; it belongs to ${name}` : withoutName;
  const message = `You do not have access to this artifact${reason}.`;
  return artifactError(403, "artifact_forbidden", message);
}
