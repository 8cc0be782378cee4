/*
 * Gives the checks their common result shape, a builder for it and the action texts they share.
 * Other modules call `outcome` while they load, which works because this one imports nothing but a
 * type and so has set its constants by then.
 */
import type { DiagnosticCheck } from "../report-schema.ts";

/** What a check found and who should do what about it. */
export type Outcome = Pick<
  DiagnosticCheck,
  "status" | "evidenceKind" | "code" | "owner" | "message" | "action"
>;
/**
 * A check that measures no time leaves `durationMs` out, and `checksOf` then fills in 0.
 */
export type Finding = Outcome & Pick<DiagnosticCheck, "details"> & { durationMs?: number };

/**
 * Leaving `action` out and passing undefined both give `NO_ACTION`.
 */
export const outcome = (
  status: Outcome["status"],
  evidenceKind: Outcome["evidenceKind"],
  code: string,
  owner: Outcome["owner"],
  message: string,
  action = NO_ACTION,
): Outcome => ({ status, evidenceKind, code, owner, message, action });

export const NO_ACTION = "No action is required.";
export const CHECK_ENGINE = "Check the selected workspace engine health and rerun diagnostics.";
export const RUN_ON_OWNER = "Run diagnostics on the Ombrelay server that owns the workspace.";
