/*
 * Produces the system message for the interview by filling the slots of one shared text with the
 * app's name and the wording for a bug or a feature. The text is settled once, when the module
 * loads, and each call only substitutes into it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { ReportKind } from "@ombrelay/types/desktop/support";

/**
 * Declares the name for the type checker alone. In a run from sources it does not exist, and
 * `typeof` can test that without throwing.
 */
declare const __INTERVIEWER_TEXT__: string;

/** A run from sources reads the file; a build writes its text in place of `__INTERVIEWER_TEXT__`. */
export const INTERVIEWER_TEXT: string =
  typeof __INTERVIEWER_TEXT__ === "undefined"
    ? readFileSync(join(import.meta.dirname, "interviewer.md"), "utf8").trim()
    : __INTERVIEWER_TEXT__;

const KINDS: Record<ReportKind, { subject: string; enough: string }> = {
  bug: {
    subject: "a fault they met in the app",
    enough:
      "It is enough when someone who was not there could try to reproduce the fault, or would know " +
      "where to look. It then says what the member did, what they expected, what happened instead, " +
      "whether it happens every time, and where in the app it happened.",
  },
  feature: {
    subject: "a capability they would like the app to have",
    enough:
      "It is enough when it gives the underlying problem and not only a proposed solution. It then " +
      "says what the member is trying to achieve, how they manage today, and how often the need arises.",
  },
};

export function interviewerInstructions(kind: ReportKind): string {
  const values: Record<string, string> = { app: APP_IDENTITY.displayName, ...KINDS[kind] };
  // The pattern admits just the three names that `values` holds, so the lookup succeeds and other
  // braces stay as they are. A replacer function also inserts a `$` literally.
  return INTERVIEWER_TEXT.replace(/\{(app|subject|enough)\}/g, (_slot, name) => values[name]!);
}
