// The maker's account API: the member's organisations, reports, and the model that interviews.

import { BRIVANE_API_BASE } from "@ombrelay/foundation/build/build-settings";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { Memberships } from "@ombrelay/types/desktop/cloud";
import { type AccountOptions, requestAccountApi, unavailable } from "./account-requests.ts";
import { admitFiles, encodeFilePart, type ReportFile } from "./report-files.ts";

const MEMBERSHIP_CACHE_MS = 60_000;
const MEMBERSHIPS_TIME_LIMIT_MS = 5000;
const BUG_REPORT_TIME_LIMIT_MS = 15_000;
const CHAT_COMPLETION_TIME_LIMIT_MS = 20_000;
/** The slowest upload allowed for: 3 Mbit/s. */
const UPLOAD_BYTES_PER_MS = 375;

type Options = Pick<AccountOptions, "getAccessToken" | "fetchImpl"> &
  Partial<AccountOptions> & { now?(): number };

export type BrivaneApi = ReturnType<typeof createBrivaneApi>;

export function createBrivaneApi(given: Options) {
  const { baseUrl = BRIVANE_API_BASE, now = steadyNow, log = console } = given;
  const options = { ...given, baseUrl, log };
  let cache: { at: number; value: Memberships } | undefined;
  // Calls are numbered, so that neither an outdated response nor a former member's is ever kept.
  let started = 0;
  let kept = 0;

  type Content = { contentType: string; body: string | Uint8Array<ArrayBuffer> };
  const post = (orgId: string, path: string, { contentType, body }: Content, timeLimitMs: number) =>
    requestAccountApi(options, {
      method: "POST",
      path,
      headers: { "x-brivane-org": orgId, "content-type": contentType },
      body,
      timeLimitMs,
    });

  /** Returns whether the file was taken. One that fails does not stop the others. */
  async function attach(orgId: string, reportId: string, file: ReportFile) {
    try {
      const path = `/v1/bug-reports/${encodeURIComponent(reportId)}/attachments`;
      const limitMs = BUG_REPORT_TIME_LIMIT_MS + Math.ceil(file.bytes.length / UPLOAD_BYTES_PER_MS);
      idOf(await post(orgId, path, encodeFilePart(file), limitMs), "an attachment");
      return true;
    } catch (error) {
      log.warn(
        `[brivane-api] an attachment of report ${reportId} was not sent: ${messageOf(error)}`,
      );
      return false;
    }
  }

  return {
    async memberships({ force = false } = {}): Promise<Memberships> {
      if (!force && cache && now() - cache.at < MEMBERSHIP_CACHE_MS) return cache.value;
      const number = ++started;
      const request = { path: "/v1/me/memberships", timeLimitMs: MEMBERSHIPS_TIME_LIMIT_MS };
      const value = readMemberships(await requestAccountApi(options, request));
      if (number > kept) {
        cache = { at: now(), value };
        kept = number;
      }
      return value;
    },

    async bugReport(orgId: string, report: unknown) {
      const body = await post(orgId, "/v1/bug-reports", asJson(report), BUG_REPORT_TIME_LIMIT_MS);
      return { id: idOf(body, "a report") };
    },

    /** `unsent` holds the places in the list of the files that were not sent. */
    async bugReportAttachments(orgId: string, reportId: string, files: readonly unknown[]) {
      const unsent: number[] = [];
      for (const [place, file] of admitFiles(files).entries()) {
        if (!file || !(await attach(orgId, reportId, file))) unsent.push(place);
      }
      return { unsent };
    },

    chatCompletion: (orgId: string, body: unknown) =>
      post(orgId, "/v1/chat/completions", asJson(body), CHAT_COMPLETION_TIME_LIMIT_MS),

    /** Forgets the memberships, also those of calls still in flight. */
    clear() {
      cache = undefined;
      kept = started;
    },
  };
}

const asJson = (value: unknown) => ({
  contentType: "application/json",
  body: JSON.stringify(value),
});

function idOf(body: unknown, what: string) {
  const { id } = fieldsOf(body);
  if (typeof id === "string") return id;
  throw unavailable(`brivaneai answered without ${what} id.`, { status: 502 });
}

function readMemberships(body: unknown): Memberships {
  const { orgs, sub, as_of } = fieldsOf(body);
  // An empty list would tell the page that the member belongs to no organisation.
  if (!Array.isArray(orgs)) {
    throw unavailable("brivaneai returned no membership list.", { status: 502 });
  }
  return {
    sub: textOf(sub) ?? null,
    orgs: orgs
      .map(fieldsOf)
      .flatMap(({ id, role, name }) =>
        typeof id === "string"
          ? { id, role: textOf(role) ?? "member", name: textOf(name) ?? "" }
          : [],
      ),
    asOf: textOf(as_of) ?? null,
  };
}
