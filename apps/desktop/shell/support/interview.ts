// One step of the interview that writes a report. It keeps no state: each request carries all of it.
// The model is asked from the shell, so that this works when the engine or the server is what broke.

import { cutAt } from "@ombrelay/foundation/values/cut";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { InterviewReport, InterviewStep } from "@ombrelay/types/desktop/support";
import { LANGUAGE_NAMES, shippedLanguage } from "@ombrelay/types/languages";
import { ATTACHMENT_KINDS } from "../cloud/report-files.ts";
import { BUG_REPORT_DETAIL_LIMIT, readEntries, readReport } from "./bug-report.ts";
import { CUT_MARK, cutMiddle } from "./cut-text.ts";
import { interviewerInstructions } from "./interviewer-instructions.ts";

const MODEL = "zur-5.3-udido";
/** Always sent: the API takes a missing effort for the highest. */
const REASONING_EFFORT = "low";
/** Enough for the longest card, its English copy and the reasoning. */
const ANSWER_TOKENS = 12_000;
/** After this many answers of the member the card always comes. */
const ANSWERS = 6;
const ANSWER_LIMIT = 2000;
const DIAGNOSTICS_LIMIT = 12_000;
/** In English, for whoever triages. */
const ADDED_MARK = "\n\n[Added after the interview]\n";
const IMAGE_URL = /^data:image\/(?:jpeg|png|webp|gif);base64,[A-Za-z0-9+/]+=*$/;
const UNAVAILABLE = { type: "unavailable" } as const;

/** `complete` makes one chat completion and returns the API's body. */
export async function askInterviewer(
  request: unknown,
  complete: (body: unknown) => Promise<unknown>,
): Promise<InterviewStep> {
  const fields = fieldsOf(request);
  const { kind } = fields;
  if (kind !== "bug" && kind !== "feature") return UNAVAILABLE;
  const answers = readEntries(fields["entries"]).filter(({ by }) => by === "member");
  if (answers.length > ANSWERS) {
    const card = readReport(fields["report"]);
    if (!card) return UNAVAILABLE;
    return { type: "card", text: "", report: withAddition(card, answers.at(-1)!.text) };
  }

  const isFinal = answers.length === ANSWERS;
  const messages = [
    { role: "system", content: interviewerInstructions(kind) },
    { role: "user", content: interviewContent(fields, isFinal) },
  ];
  try {
    const completion = await complete({
      model: MODEL,
      reasoning_effort: REASONING_EFFORT,
      stream: false,
      max_tokens: ANSWER_TOKENS,
      messages,
    });
    return readStep(completion, isFinal);
  } catch (error) {
    // The dialog has messages for these two. For any other it offers the plain form.
    const { code, status } = fieldsOf(error);
    if (code === "no_org" || status === 429) throw error;
    return UNAVAILABLE;
  }
}

function withAddition(card: InterviewReport, addition: string): InterviewReport {
  const detail = card.detail + ADDED_MARK + addition;
  if (detail.length <= BUG_REPORT_DETAIL_LIMIT) return { ...card, detail };
  return { ...card, detail: cutAt(detail, BUG_REPORT_DETAIL_LIMIT - CUT_MARK.length) + CUT_MARK };
}

function interviewContent(request: Record<string, unknown>, isFinal: boolean) {
  const { entries, report, diagnostics } = request;
  const language = shippedLanguage(request["language"]);
  const { names, images } = readAttachments(request["attachments"]);
  const text = JSON.stringify({
    interview: readEntries(entries).map(({ by, text }) => ({
      from: by,
      text: cutAt(text, ANSWER_LIMIT),
    })),
    card: readReport(report),
    final: isFinal,
    diagnostics:
      (typeof diagnostics === "string" && cutMiddle(diagnostics, DIAGNOSTICS_LIMIT)) || undefined,
    app_language: language && LANGUAGE_NAMES[language],
    attachments: names.length > 0 ? names : undefined,
  });
  if (images.length === 0) return text;
  return [
    { type: "text", text },
    ...images.map((url) => ({ type: "image_url", image_url: { url } })),
  ];
}

/** The model sees the images, and knows a video by its name alone. */
function readAttachments(value: unknown) {
  const names: string[] = [];
  const images: string[] = [];
  for (const { name, image } of (Array.isArray(value) ? value : []).map(fieldsOf)) {
    if (typeof name !== "string" || name === "") continue;
    if (image === undefined) {
      if (names.length - images.length < ATTACHMENT_KINDS.video.perReport) names.push(name);
    } else if (typeof image === "string" && IMAGE_URL.test(image)) {
      if (images.length === ATTACHMENT_KINDS.image.perReport) continue;
      names.push(name);
      images.push(image);
    }
  }
  return { names, images };
}

function readStep(completion: unknown, isFinal: boolean): InterviewStep {
  const answer = fieldsOf(jsonContentOf(completion));
  const { ready, message } = answer;
  const text = nonBlank(message);
  if (!text || typeof ready !== "boolean") return UNAVAILABLE;
  const flag = answer[ready ? "diagnostics_useful" : "ask_diagnostics"] ?? false;
  if (typeof flag !== "boolean") return UNAVAILABLE;
  if (!ready) return isFinal ? UNAVAILABLE : { type: "question", text, askDiagnostics: flag };
  const report = readReport(answer);
  return report ? { type: "card", text, report, diagnosticsUseful: flag } : UNAVAILABLE;
}

/** The first choice's content as JSON, bare or in a code fence. */
function jsonContentOf(completion: unknown): unknown {
  const { choices } = fieldsOf(completion);
  const { content } = fieldsOf(fieldsOf(Array.isArray(choices) && choices[0])["message"]);
  if (typeof content !== "string") return undefined;
  return jsonIn(content.trim().replace(/^```(?:json)?(.*)```$/is, "$1"));
}
