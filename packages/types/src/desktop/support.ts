import type { AccountResult } from "./cloud.ts";

export type ReportKind = "bug" | "feature";

export type InterviewEntry = { by: "member" | "interviewer"; text: string };

/** A report in the member's language, with an English copy for whoever triages it. */
export type InterviewReport = {
  summary: string;
  detail: string;
  english: { summary: string; detail: string };
};

export type InterviewRequest = {
  kind: ReportKind;
  entries: InterviewEntry[];
  /** What the last card showed. */
  report?: InterviewReport | undefined;
  /** Present only when the member agreed to share them. */
  diagnostics?: string | undefined;
  language: string;
  /** `image` is a data URL; a video has none. */
  attachments: { name: string; image?: string }[];
};

export type InterviewStep =
  | { type: "question"; text: string; askDiagnostics: boolean }
  | { type: "card"; text: string; report: InterviewReport; diagnosticsUseful?: boolean }
  | { type: "unavailable" };

export type Feedback = {
  kind: ReportKind;
  /** The plain form's text, used when there is no card. */
  text: string;
  report?: InterviewReport | undefined;
  interview?: InterviewEntry[];
  diagnostics?: string | undefined;
};

export type ReportContext = { appName: string; appVersion: string; os: string };

export type ReportFile = { name: string; type: string; data: ArrayBuffer | Uint8Array };

export type SupportChannels = {
  "ombrelay:brivane-auth:bugReportContext"(): ReportContext;
  "ombrelay:brivane-auth:bugReport"(feedback: Feedback): AccountResult<{ id: string }>;
  "ombrelay:brivane-auth:bugReportAttachments"(
    reportId: string,
    files: ReportFile[],
  ): AccountResult<{ unsent: number[] }>;
  "ombrelay:brivane-auth:interviewStep"(request: InterviewRequest): AccountResult<InterviewStep>;
  "ombrelay:support:noteReference"(reference: string): void;
  "ombrelay:support:prepare"(): { references: number };
  "ombrelay:support:referenceLines"(): string[];
};
