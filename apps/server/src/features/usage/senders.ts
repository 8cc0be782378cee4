// Posts counts to the maker's usage API.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import { ORGANISATION_HEADER } from "../../agent/models/model-api.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getBrivaneAccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import { externalFetch } from "../../core/http/outbound.ts";
import { type IsWanted, type StepsBeforeSignIn, type UsageBatch, UsageNotTaken } from "./outbox.ts";

/** A post that is never answered would hold up every batch after it. */
const SEND_LIMIT_MS = 30_000;

export async function sendUsageBatch(
  config: ServerConfig,
  base: string,
  batch: UsageBatch,
  isWanted: IsWanted,
) {
  const token = await getBrivaneAccessTokenProvider()?.();
  if (!token) throw new Error("not signed in");
  const organisation = await readBrivaneOrganization(config);
  if (!isWanted()) throw new Error("no longer wanted");
  await post(base, "/v1/usage", batch, {
    authorization: `Bearer ${token}`,
    ...(organisation && { [ORGANISATION_HEADER]: organisation }),
  });
}

/** These steps name nobody, so they go without a token and an organisation. */
export const sendUsageBeforeSignIn = (base: string, steps: StepsBeforeSignIn) =>
  post(base, "/v1/usage/before-sign-in", steps);

async function post(base: string, path: string, body: object, headers?: Record<string, string>) {
  const answer = await externalFetch(withoutTrailingSlashes(base) + path, {
    method: "POST",
    headers: { ...headers, "content-type": "application/json" },
    body: JSON.stringify(body),
    credentials: "omit", // a cookie would name the member in the steps before sign-in
    signal: AbortSignal.timeout(SEND_LIMIT_MS),
  });
  answer.body?.cancel().catch(() => {});
  if (!answer.ok) throw new UsageNotTaken(answer.status);
}
