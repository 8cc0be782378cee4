// Composes the report that the account API takes, within its limits.

import { cutAt } from "@ombrelay/foundation/values/cut";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { InterviewEntry, InterviewReport, ReportKind } from "@ombrelay/types/desktop/support";
import { CUT_MARK, cutMiddle, longestCut } from "./cut-text.ts";

const BUG_REPORT_SUMMARY_LIMIT = 200;
export const BUG_REPORT_DETAIL_LIMIT = 8000;
/** Measured as JSON. */
const BUG_REPORT_CONTEXT_LIMIT = 32_000;

type Draft = {
  kind: ReportKind;
  /** The plain form's text, used when there is no card's report. */
  text?: string;
  report?: InterviewReport | undefined;
  interview?: InterviewEntry[];
  diagnostics?: string | undefined;
  appVersion: string;
  os: string;
};

export function composeBugReport(draft: Draft) {
  const { kind, text = "", report } = draft;
  const detail = cutAt((report?.detail ?? text).trim(), BUG_REPORT_DETAIL_LIMIT);
  const firstLine = detail.split(/[\r\n]/, 1)[0]!;
  const summary = cutAt((report?.summary ?? firstLine).trim(), BUG_REPORT_SUMMARY_LIMIT);
  return { kind, summary, detail, context: fittedContext(draft) };
}

/** Cuts the diagnostics first, then the interview. Escapes vary in length, so cuts are searched. */
function fittedContext({ appVersion, os, report, interview = [], diagnostics = "" }: Draft) {
  const contextWith = (entries: InterviewEntry[], shared: string) => ({
    client: "brivane-plenvo",
    appVersion,
    os,
    ...(report && { english: report.english }),
    ...(entries.length > 0 && { interview: entries }),
    ...(shared && { diagnostics: shared }),
  });
  const fits = (entries: InterviewEntry[], shared: string) =>
    JSON.stringify(contextWith(entries, shared)).length <= BUG_REPORT_CONTEXT_LIMIT;

  if (fits(interview, diagnostics)) return contextWith(interview, diagnostics);
  const kept = cutMiddle(
    diagnostics,
    longestCut(diagnostics.length, (length) => fits(interview, cutMiddle(diagnostics, length))),
  );
  if (fits(interview, kept)) return contextWith(interview, kept);
  const total = interview.reduce((sum, { text }) => sum + text.length, 0);
  const length = longestCut(total, (length) => fits(cutInterview(interview, length), kept));
  return contextWith(cutInterview(interview, length), kept);
}

function cutInterview(entries: InterviewEntry[], length: number) {
  const kept: InterviewEntry[] = [];
  let left = length;
  for (const { by, text } of entries) {
    if (text.length > left) return [...kept, { by, text: cutAt(text, left) + CUT_MARK }];
    kept.push({ by, text });
    left -= text.length;
  }
  return kept;
}

/** Nothing is cut here, so that a card always shows the report exactly as it will be sent. */
export function readReport(value: unknown): InterviewReport | undefined {
  const [own, english] = [value, fieldsOf(value)["english"]].map(readTexts);
  return own && english && { ...own, english };
}

function readTexts(value: unknown) {
  const within = (text: unknown, limit: number) =>
    typeof text === "string" && text.trim().length <= limit ? text.trim() : "";
  const summary = within(fieldsOf(value)["summary"], BUG_REPORT_SUMMARY_LIMIT);
  const detail = within(fieldsOf(value)["detail"], BUG_REPORT_DETAIL_LIMIT);
  return summary && detail ? { summary, detail } : undefined;
}

/** The valid entries of a list, in order. */
export function readEntries(value: unknown): InterviewEntry[] {
  return (Array.isArray(value) ? value : [])
    .map(fieldsOf)
    .flatMap(({ by, text }) =>
      (by === "member" || by === "interviewer") && typeof text === "string" ? { by, text } : [],
    );
}
