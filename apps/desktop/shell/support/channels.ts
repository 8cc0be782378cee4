// The report dialog's and the support button's channels.

import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { ReportContext, SupportChannels } from "@ombrelay/types/desktop/support";
import type { Handlers } from "../bridge/handlers.ts";
import type { BrivaneApi } from "../cloud/account-api.ts";
import { BrivaneApiError } from "../cloud/account-requests.ts";
import { invokeBrivaneApi } from "../cloud/channels.ts";
import type { SupportInfo } from "./support-info.ts";

const SYSTEM_NAMES: Record<string, string> = { darwin: "macOS", win32: "Windows", linux: "Linux" };

/**
 * For example, `darwin`, `14.5` and `arm64` give "macOS 14.5 (arm64)". A platform without an
 * entry, such as `freebsd`, keeps its raw name.
 */
export const describeSystem = (platform: string, version: string, arch: string) =>
  `${SYSTEM_NAMES[platform] ?? platform} ${version} (${arch})`;

type Needs = {
  api: BrivaneApi;
  /** Read without the local server, which may be what the report is about. */
  readStoredOrgId(): string | undefined;
  supportInfo: SupportInfo;
  /** Shown in the dialog and sent with the report, so that the member sees all that is sent. */
  reportContext(): ReportContext;
};

export function createSupportChannels({
  api,
  readStoredOrgId,
  supportInfo,
  reportContext,
}: Needs): Handlers<SupportChannels, unknown> {
  async function requireOrg() {
    // The membership request is made only when nothing is stored, so the usual case costs no extra
    // call.
    const orgId = readStoredOrgId() ?? (await onlyMembership());
    if (!orgId) throw new BrivaneApiError("No organisation is bound yet.", { code: "no_org" });
    return orgId;
  }

  /** For a member whose settings are damaged. Among several the choice would be a guess. */
  async function onlyMembership() {
    const { orgs } = await api.memberships();
    // No membership and several memberships both end as `no_org` in `requireOrg`.
    return orgs.length === 1 ? orgs[0]?.id : undefined;
  }

  async function sendReport(feedback: unknown) {
    // Loaded on the first report; later calls get the same module from the cache.
    const { composeBugReport, readEntries, readReport } = await import("./bug-report.ts");
    const { kind, text, report, interview, diagnostics } = fieldsOf(feedback);
    // The feedback comes untyped from the dialog, so its fields are picked by name and checked one
    // at a time. The version and system therefore come from `reportContext` and not from the
    // feedback. Any kind other than "feature" counts as a bug.
    const composed = composeBugReport({
      ...reportContext(),
      kind: kind === "feature" ? "feature" : "bug",
      text: textOf(text) ?? "",
      report: readReport(report),
      interview: readEntries(interview),
      diagnostics: textOf(diagnostics),
    });
    // The summary falls back to the first line of the trimmed text, so text of blanks alone leaves
    // it empty. Checking before `requireOrg` avoids a membership request for a report that cannot
    // be sent.
    if (!composed.summary) {
      throw new BrivaneApiError("The report is empty.", { status: 400, code: "empty_report" });
    }
    return await api.bugReport(await requireOrg(), composed);
  }

  async function sendFiles(reportId: unknown, files: unknown) {
    if (typeof reportId !== "string" || reportId === "") {
      throw new BrivaneApiError("No report to attach the files to.", { code: "no_report" });
    }
    // Anything but an array counts as no files, and the request is still made.
    const list = Array.isArray(files) ? files : [];
    return await api.bugReportAttachments(await requireOrg(), reportId, list);
  }

  async function nextStep(request: unknown) {
    const { askInterviewer } = await import("./interview.ts");
    // The organisation is looked up only when the model is asked, so a step answered without it,
    // such as the one after the last answer, works unbound. A `no_org` error raised here passes
    // through `askInterviewer`, which rethrows that code.
    return await askInterviewer(request, async (body) =>
      api.chatCompletion(await requireOrg(), body),
    );
  }

  // The account calls go through `invokeBrivaneApi`, while the support channels call `supportInfo`
  // directly, so a failed `prepare` rejects.
  return {
    "ombrelay:brivane-auth:bugReportContext": () => reportContext(),
    "ombrelay:brivane-auth:bugReport": (_event, feedback) =>
      invokeBrivaneApi(() => sendReport(feedback)),
    "ombrelay:brivane-auth:bugReportAttachments": (_event, id, files) =>
      invokeBrivaneApi(() => sendFiles(id, files)),
    "ombrelay:brivane-auth:interviewStep": (_event, request) =>
      invokeBrivaneApi(() => nextStep(request)),
    "ombrelay:support:noteReference": (_event, reference) => supportInfo.note(reference),
    "ombrelay:support:prepare": supportInfo.prepare,
    "ombrelay:support:referenceLines": supportInfo.referenceLines,
  };
}
