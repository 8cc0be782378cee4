// Writes a report as an interview, or as plain text when the interviewer can't be reached.
import type { InterviewEntry, InterviewReport, ReportKind } from "@ombrelay/types/desktop/support";
import { useRef, useState } from "react";
import { useApp } from "../../app/context.ts";
import { useLoad } from "../../app/hooks.ts";
import { unwrap } from "../../clients/failure.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { ErrorText } from "../../ui/errors.tsx";
import { Card, Field } from "../../ui/layout.tsx";
import { attachmentOf, collectDiagnostics, handedFileOf } from "./report-material.ts";

/**
 * Runs an interview in rounds: each answer goes to the interviewer with all that was said before,
 * and comes back as another question or as a card that sums up the report. With a card the member
 * can send it or add more. When the interviewer is unavailable, the answers so far become one
 * plain text to edit and send. The report goes first and the files follow it, after the dialog has
 * closed.
 */
export const TITLES = { bug: "Report a bug", feature: "Request a feature" };
const FIRST_QUESTIONS = {
  bug: "What went wrong?",
  feature: "What would you like to be able to do?",
};
const FILE_TYPES = "image/png,image/jpeg,image/webp,image/gif,video/mp4,video/webm,video/quicktime";

type Props = { kind: ReportKind; firstWords: string; close(): void };

export function ReportDialog({ kind, firstWords, close }: Props) {
  const app = useApp();
  const { brivaneAuth } = app.bridge;
  const context = useLoad(() => brivaneAuth.bugReportContext()).value;
  // Starts with a fixed question, so the dialog can show it without asking the interviewer. A
  // length above 1 therefore means that the member has answered.
  const [entries, setEntries] = useState<InterviewEntry[]>([
    { by: "interviewer", text: FIRST_QUESTIONS[kind] },
  ]);
  const [text, setText] = useState(firstWords);
  const [card, setCard] = useState<InterviewReport>();
  const [isPlain, setPlain] = useState(false);
  const [files, setFiles] = useState<File[]>([]);
  // The first flag only brings up the tick box. Nothing is collected until the member ticks it.
  const [diagnostics, setDiagnostics] = useState({ suggested: false, shared: false });
  const [failure, setFailure] = useState<unknown>();
  const field = useRef<HTMLTextAreaElement>(null);
  // Collected anew for each request, so that a long interview doesn't send an old state. Undefined
  // when the member hasn't shared it.
  const sharedDiagnostics = async () => (diagnostics.shared ? collectDiagnostics(app) : undefined);

  async function answer() {
    field.current?.focus();
    // Kept out of the state until the step has succeeded. When it fails, the words are still in
    // the field and trying again doesn't enter them twice.
    const told: InterviewEntry[] = [...entries, { by: "member", text }];
    const step = unwrap(
      await brivaneAuth.interviewStep({
        kind,
        entries: told,
        report: card,
        diagnostics: await sharedDiagnostics(),
        language: navigator.language.slice(0, 2),
        attachments: await Promise.all(files.map(attachmentOf)),
      }),
    );
    if (step.type === "unavailable") {
      // Joins the member's answers, this one included, and drops the questions: "It froze" and
      // "Twice today" become two paragraphs in the field, so nothing has to be typed again.
      setText(told.flatMap(({ by, text }) => (by === "member" ? text : [])).join("\n\n"));
      // The card would otherwise stay beside the plain text and go out with it.
      setCard(undefined);
      return setPlain(true);
    }
    // A step may come without words, as a card can, and then adds no empty paragraph.
    setEntries(step.text ? [...told, { by: "interviewer", text: step.text }] : told);
    setText("");
    if (step.type === "card") setCard(step.report);
    // Each type of step has its own field for this. The flag is only ever raised, so a later step
    // can't take away the tick box.
    const suggested = step.type === "card" ? step.diagnosticsUseful : step.askDiagnostics;
    if (suggested) setDiagnostics((now) => ({ ...now, suggested }));
  }

  async function send() {
    // The text goes along even with a card, so words typed but not yet added still reach the
    // report. An interview of just the first question is sent as empty.
    const feedback = { kind, text, report: card, interview: entries.length > 1 ? entries : [] };
    const sent = await brivaneAuth.bugReport({
      ...feedback,
      diagnostics: await sharedDiagnostics(),
    });
    // Throws before the close when sending failed, so the dialog stays open with the words and
    // shows the error.
    const { id } = unwrap(sent);
    close();
    app.notices.tell("Thank you. Your report was sent.");
    if (files.length === 0) return;
    // The report is in, so what goes wrong from here on must not make the member send it again.
    await sendFiles(id).catch(app.notices.fail);
  }

  async function sendFiles(reportId: string) {
    const handed = await Promise.all(files.map(handedFileOf));
    const { unsent } = unwrap(await brivaneAuth.bugReportAttachments(reportId, handed));
    // The numbers in unsent are places in files, whose order handed keeps. With a.png and b.png,
    // an unsent of [1] names b.png.
    const names = unsent.map((at) => files[at]!.name).join(", ");
    if (names) throw new Error(`These files weren't sent with the report: ${names}`);
  }

  // Clears the last error before a new try and puts a new one in the dialog, so answer and send
  // can simply throw.
  const attempt = (work: () => Promise<void>) => () => {
    setFailure(undefined);
    return work().catch(setFailure);
  };
  const isEmpty = text.trim() === "";
  const actions = (
    <>
      <Button onClick={() => close()}>Cancel</Button>
      {!isPlain && (
        <Button look={card ? "plain" : "primary"} disabled={isEmpty} onClick={attempt(answer)}>
          {card ? "Add" : "Continue"}
        </Button>
      )}
      {(isPlain || card) && (
        <Button look="primary" disabled={isPlain && isEmpty} onClick={attempt(send)}>
          Send report
        </Button>
      )}
    </>
  );

  return (
    <Dialog title={TITLES[kind]} wide onClose={close} actions={actions}>
      {isPlain ? (
        <p>The interviewer isn't available. Describe it in your own words.</p>
      ) : (
        entries.map(({ by, text }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: entries are only ever appended
          <p key={at} className={by === "member" ? "soft" : ""}>
            {text}
          </p>
        ))
      )}
      {card && (
        <Card title={card.summary}>
          <p style={{ whiteSpace: "pre-wrap" }}>{card.detail}</p>
        </Card>
      )}
      <Field label={isPlain ? "Your report" : "Your answer"}>
        <textarea
          ref={field}
          rows={isPlain ? 6 : 3}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
      <Field label="Pictures or a video">
        <input
          type="file"
          multiple
          accept={FILE_TYPES}
          onChange={({ target }) => setFiles([...(target.files ?? [])])}
        />
      </Field>
      {(diagnostics.suggested || isPlain) && (
        <label className="line">
          <input
            type="checkbox"
            checked={diagnostics.shared}
            onChange={({ target }) => setDiagnostics({ ...diagnostics, shared: target.checked })}
          />
          Share the app's diagnostics
        </label>
      )}
      {context && (
        <p className="soft small">
          Sent with it: {context.appName} {context.appVersion}, {context.os}
        </p>
      )}
      {failure !== undefined && <ErrorText error={failure} />}
    </Dialog>
  );
}
