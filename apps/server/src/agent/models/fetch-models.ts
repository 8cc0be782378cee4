// Asks the model API which models the bound organisation has.

import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import { BRIVANE_UPSTREAM_BASE } from "@ombrelay/foundation/build/build-settings";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getBrivaneAccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readBrivaneOrganization, setBrivaneModelFacts } from "./facts-cache.ts";
import {
  BRIVANE_MISSING_ORG_MESSAGE,
  BRIVANE_NOT_SIGNED_IN_MESSAGE,
  callBrivane,
  errorIn,
  ORGANISATION_HEADER,
  type UpstreamFetch,
  unreachableMessage,
} from "./model-api.ts";

/**
 * Counted from just before callBrivane is called. The caller's own signal can end the call sooner,
 * but can't extend it.
 */
const LIMIT_MS = 12_000;

type Needs = { config: ServerConfig; brivaneFetch: UpstreamFetch; signal?: AbortSignal };

/** Fetches the API's list of models and caches it. */
export async function fetchBrivaneModels({ config, brivaneFetch, signal }: Needs) {
  // Builds the error only where it is thrown. Two cases share it: no token provider is set, or
  // callBrivane comes back without an answer.
  const signedOut = () => new ApiError(401, "not_signed_in", BRIVANE_NOT_SIGNED_IN_MESSAGE);
  const getAccessToken = getBrivaneAccessTokenProvider();
  if (!getAccessToken) throw signedOut();
  const organization = await readBrivaneOrganization(config);
  if (!organization) throw new ApiError(400, "missing_org", BRIVANE_MISSING_ORG_MESSAGE);

  const limit = AbortSignal.timeout(LIMIT_MS);
  const answer = await callBrivane({
    url: `${BRIVANE_UPSTREAM_BASE}/models`,
    method: "GET",
    headers: new Headers({ accept: "application/json", [ORGANISATION_HEADER]: organization }),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
    getAccessToken,
    upstreamFetch: brivaneFetch,
  }).catch(failUnreachable);
  // A failed connection never gets here, because failUnreachable has thrown by then.
  if (!answer) throw signedOut();
  // The body is read before the status is checked, since refusalOf needs its text. A connection
  // that breaks during the read is therefore reported as unreachable, even after a status of 200.
  const text = await withBoundedBody(answer).text().catch(failUnreachable);
  if (!answer.ok) throw refusalOf(answer.status, text);
  const { data: models } = fieldsOf(jsonIn(text));
  if (!Array.isArray(models)) {
    // For example a hotel network's sign-in page. The cached models are kept.
    const message = "Brivane's answer holds no list of models. Check this computer's connection.";
    throw new ApiError(502, "upstream_error", message);
  }
  // Stored with the organisation that the request was sent for, as read before the call. An empty
  // list passes the check above and is stored too.
  await setBrivaneModelFacts(config, organization, models);
  return models;
}

/**
 * Returns never, so that a catch with it leaves the type of the awaited value as it was.
 */
function failUnreachable(cause: unknown): never {
  throw new ApiError(502, "upstream_unreachable", unreachableMessage(cause), undefined, { cause });
}

/**
 * Keeps the API's status, and takes its code and message one by one: an answer with a code but no
 * message keeps the code and gets the general sentence.
 */
function refusalOf(status: number, text: string): ApiError {
  const { code, message } = errorIn(text);
  return new ApiError(
    status,
    typeof code === "string" ? code : "upstream_error",
    typeof message === "string" ? message : `brivaneai answered ${status}`,
  );
}
