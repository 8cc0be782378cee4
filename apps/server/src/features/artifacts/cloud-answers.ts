// Turns what the cloud says to a publish or a withdraw into a result, or into an error with a
// sentence that the agent can pass on.
import { readableSize } from "@ombrelay/foundation/values/amounts";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textFieldsOf, textOf, textsIn } from "@ombrelay/foundation/values/texts";
import type { PublishedVersion } from "@ombrelay/types/artifacts";
import type { CloudAnswer } from "../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../core/http/errors.ts";
import { artifactError, overVersionMessage, SHRINK_IT } from "./failures.ts";

/**
 * Fields as the cloud sent them. Nothing about their types is known, so they are checked before a
 * sentence uses them.
 */
type Body = Record<string, unknown>;

/** The two refusals that need no response from the cloud. */
export type AccountWords = { signedOut: string; noOrganisation: string };

/**
 * Also the default wherever no words are passed, so a caller that only reads has to hand over
 * `READ_WORDS`.
 */
export const PUBLISH_WORDS: AccountWords = {
  signedOut: "Sign in to Brivane Plenvo to publish.",
  noOrganisation: "Choose an organisation in Settings → Cloud account before publishing.",
};

export const READ_WORDS: AccountWords = {
  signedOut: "Sign in to Brivane Plenvo to read artifacts.",
  noOrganisation: "Choose an organisation in Settings → Cloud account before reading artifacts.",
};

export const PUBLISHING_NOT_OFFERED =
  "Publishing isn't available on this organization's server right now; nothing was published.";

export const notRespondingError = () =>
  artifactError(
    503,
    "artifacts_unavailable",
    "Brivane Plenvo's server is not responding right now. Try again in a moment.",
  );

const signedOutError = (words = PUBLISH_WORDS) =>
  artifactError(401, "not_signed_in", words.signedOut);
const noOrganisationError = (words = PUBLISH_WORDS) =>
  artifactError(400, "missing_org", words.noOrganisation);

/** The error for a call of the port that threw. */
export function noAnswerError(error: unknown, words = PUBLISH_WORDS): ApiError {
  // Only two codes are told apart. Anything else that was thrown, even a mistake inside the call,
  // is reported as the server not responding.
  const code = errorCodeOf(error);
  if (code === "not_signed_in") return signedOutError(words);
  return code === "missing_org" ? noOrganisationError(words) : notRespondingError();
}

/** Makes a call of the port, and throws `noAnswerError` when it throws. */
export async function askCloud<Answer>(call: () => Promise<Answer>, words = PUBLISH_WORDS) {
  try {
    // The `await` matters: without it a rejected promise would leave the `try` before the `catch`
    // could translate it.
    return await call();
  } catch (error) {
    throw noAnswerError(error, words);
  }
}

/** The port passes on no headers, so the wait is read from the cloud's sentence. */
export function retrySecondsOf({ message }: Body): number | undefined {
  // "Try again in 90 seconds." gives 90. The digits must fill the gap between "in" and "second",
  // so a number of seven digits doesn't match at all instead of being cut to six.
  const digits = /\bTry again in (\d{1,6}) seconds?\b/.exec(textOf(message) ?? "")?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/**
 * When no wait could be read, "a minute" is only wording: `retryAfter` stays undefined, so no
 * invented number goes into the details.
 */
export function rateLimitedError(body: Body): ApiError {
  const retryAfter = retrySecondsOf(body);
  const wait =
    retryAfter === undefined ? "a minute" : `${retryAfter} second${retryAfter === 1 ? "" : "s"}`;
  const message = `Too many requests just now. Try again in ${wait}.`;
  return artifactError(429, "rate_limited", message, { retryAfter });
}

/** What a publish became. Throws the cloud's refusal. */
export function publishedFrom(answer: CloudAnswer, isFolder: boolean): PublishedVersion {
  const { status, json } = answer;
  // A 200 or 201 whose body isn't an object also goes this way. No refusal matches those statuses,
  // so it ends as the general 502.
  if (![200, 201].includes(status) || !isRecord(json)) throw publishFailure(answer, isFolder);
  const texts = textFieldsOf(json, "id", "link", "access");
  // The version must be a number: "1" as text leads to the error below, even if the other fields
  // are right.
  if (texts && typeof json.version === "number") return { ...texts, version: json.version };
  const message = "The server answered in a way this app does not understand.";
  throw artifactError(502, "publish_failed", message);
}

/**
 * Tries the folder's refusals, then the page's, then a general 502. The order matters because
 * `pageRefusal` also answers 400, 413 and 415, and would otherwise replace the cloud's sentence
 * about a folder. Statuses such as 401 or 429 fall through to the page's rules for folders too.
 */
export function publishFailure({ status, json }: CloudAnswer, isFolder: boolean): ApiError {
  const body = fieldsOf(json);
  return (
    (isFolder ? folderRefusal(status, body) : undefined) ??
    pageRefusal(status, body) ??
    artifactError(502, "publish_failed", "The page could not be published. Try again in a moment.")
  );
}

/** The folder's plan applies the same rules, so these come from a cloud whose rules have changed. */
function folderRefusal(status: number, body: Body): ApiError | undefined {
  const { error, message } = body;
  // Without a sentence from the cloud there is nothing to pass on, so the page's wording is used.
  if (![400, 413, 415].includes(status) || typeof message !== "string") return undefined;
  // These two are about the organisation and not the folder's content, and `pageRefusal` has
  // fuller sentences for them.
  if (error === "missing_org" || error === "org_artifact_storage_full") return undefined;
  if (error === "too_many_files") return artifactError(413, error, message, body);
  if (error === "artifact_too_large") return tooLargeError("The folder", body, message);
  // Any other refusal keeps its status and the cloud's sentence, but shares one code.
  return artifactError(status, "invalid_artifact", message);
}

/**
 * Returns undefined for a status it doesn't list, and for a 422 whose error `dataRulesRefusal`
 * doesn't know. `publishFailure` then gives its general error.
 */
function pageRefusal(status: number, body: Body): ApiError | undefined {
  switch (status) {
    case 400:
      if (body.error === "missing_org") return noOrganisationError();
      return artifactError(400, "invalid_artifact", "The server did not accept this page.");
    case 401:
      return signedOutError();
    case 403:
      return artifactError(
        403,
        "publish_denied",
        "Your organisation does not allow publishing pages.",
      );
    case 404:
      // The cloud's 404 becomes a 503, because here it stands for publishing not being offered,
      // not for a page that wasn't found.
      return artifactError(503, "artifacts_not_offered", PUBLISHING_NOT_OFFERED);
    case 409: {
      const message =
        "This page is already published, and this organisation's server cannot publish a new version of it yet.";
      // Only the id is passed on from the body, and an empty object when it has none.
      return new ApiError(409, "artifact_exists", message, textFieldsOf(body, "id") ?? {});
    }
    case 413:
      if (body.error === "org_artifact_storage_full") {
        return artifactError(413, body.error, orgRoomMessage(body), body);
      }
      return tooLargeError("The page", body, `The page is too large to publish. ${SHRINK_IT}`);
    case 415:
      return artifactError(415, "unsupported_type", "Only an .html file can be published.");
    case 422:
      return dataRulesRefusal(body);
    case 429:
      return rateLimitedError(body);
    default:
      return undefined;
  }
}

/**
 * The sentence states sizes only when both are numbers. With `limit` alone it is `withoutNumbers`,
 * while the body is still handed over for the details.
 */
function tooLargeError(what: string, body: Body, withoutNumbers: string): ApiError {
  const { size, limit } = body;
  const hasNumbers = typeof size === "number" && typeof limit === "number";
  const message = hasNumbers ? overVersionMessage(what, size, limit) : withoutNumbers;
  return artifactError(413, "artifact_too_large", message, body);
}

/**
 * Chooses among three sentences: without numbers if one of the three is missing, for a page larger
 * than the whole allowance, and for one that doesn't fit beside the others. With a limit of 1024
 * MiB, 1000 used and a size of 30, the last one says that 24.0 MiB is left.
 */
export function orgRoomMessage({ limit, used, size }: Body): string {
  const advice = "Withdraw a page you no longer need, or shrink this one, and try again.";
  if (typeof limit !== "number" || typeof used !== "number" || typeof size !== "number") {
    return `There is not enough room left for this page among your organization's published pages. ${advice}`;
  }
  // Has to come before the room that is left: withdrawing other pages can't help here, so the
  // advice is only to shrink.
  if (size > limit) {
    return `This page is ${readableSize(size)}, more than the ${readableSize(limit)} all of your organization's published pages may use together. ${SHRINK_IT}`;
  }
  // More may be in use than the limit allows, and the room left is then 0, not a negative size.
  const left = Math.max(limit - used, 0);
  // The room left is named only when the page is larger than it. Otherwise the sentence would say
  // that the page fits while refusing it.
  const remaining = size > left ? `, and ${readableSize(left)} is left` : "";
  return `Your organization's published pages use ${readableSize(used)} of the ${readableSize(limit)} they may use together${remaining}; this page is ${readableSize(size)}. ${advice}`;
}

/**
 * Undefined for any other error, which lets `publishFailure` go on to its general one.
 */
export function dataRulesRefusal({ error, issues, collections }: Body): ApiError | undefined {
  if (error === "invalid_data_rules") {
    // An issue without a path and a message is skipped. `{ path: "a.rule", message: "is wrong." }`
    // adds " a.rule is wrong.", and `{}` adds nothing. The leading space joins each problem to the
    // sentence before it, so the message also reads well with none.
    const problems = (Array.isArray(issues) ? issues : [])
      .flatMap((issue) => textFieldsOf(issue, "path", "message") ?? [])
      .map(({ path, message }) => ` ${path} ${message}`);
    const message = `The rules in the page's <script type="application/json" id="brivane-data"> block are not valid, so nothing was published.${problems.join("")} Fix the block and publish again.`;
    return artifactError(422, error, message);
  }
  if (error !== "private_cannot_loosen") return undefined;
  const names = textsIn(collections);
  const named = names.length > 0 ? ` Private: ${names.join(", ")}.` : "";
  // One name gives "it". Several names, or none that could be read, give "them".
  const message = `A private collection never becomes anything else, so that what people answered in private stays private, and nothing was published.${named} Keep the rule "private" for ${names.length === 1 ? "it" : "them"}, or give a collection that is not private another name, and publish again.`;
  return artifactError(422, error, message);
}

export const withdrawFailedError = () =>
  artifactError(502, "withdraw_failed", "The page could not be withdrawn. Try again in a moment.");

export function withdrawFailure({ status, json }: CloudAnswer): ApiError {
  const body = fieldsOf(json);
  // Only this error makes a 400 a matter of the organisation; any other 400 reaches the general
  // failure at the end.
  if (status === 400 && body.error === "missing_org") return noOrganisationError();
  if (status === 401) return signedOutError();
  if (status === 403) {
    const message = "Only the person who published a page, or an administrator, can withdraw it.";
    return artifactError(403, "withdraw_denied", message);
  }
  if (status === 404) {
    return artifactError(404, "artifact_not_found", "No published page with that id was found.");
  }
  return status === 429 ? rateLimitedError(body) : withdrawFailedError();
}

/** The ids that a lookup by path key found; undefined when the response isn't a list. */
export function idsFound({ status, json }: CloudAnswer): (string | undefined)[] | undefined {
  // Both tests are needed: an error status may carry a body too, and a 200 may come without a
  // list.
  const { items } = fieldsOf(json);
  if (status !== 200 || !Array.isArray(items)) return undefined;
  // An item without a readable id stays in the list as undefined and matches no id. An empty list
  // stays a list, which `isWithdrawn` takes as proof that the page is gone, unlike undefined.
  return items.map((item) => textOf(fieldsOf(item).id));
}
