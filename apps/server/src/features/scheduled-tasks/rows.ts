// Turns stored rows into records. What can't be read is left out, so one bad row stops no other task.

import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { asTextList, textFieldsOf, textOf } from "@ombrelay/foundation/values/texts";
import { parseSchedule } from "@ombrelay/types/schedule";
import {
  type Allowance,
  FAILURE_CODES,
  type Needed,
  RUN_STATUSES,
  type ScheduledRun,
  type ScheduledTask,
  type TaskModel,
  TRIGGERS,
} from "@ombrelay/types/scheduled-tasks";
import { neededOf } from "./run-rules.ts";

/**
 * Checks each column's type before using it. `taskOf` and `runOf` give undefined when a column
 * they can't do without is unreadable, and use null, a default or an empty list for others. JSON
 * columns are parsed first and then checked for their shape.
 */
type Row = Record<string, unknown>;

/**
 * Without a row the empty default fails the check for texts, so the result is undefined too.
 */
export function taskOf(row: Row = {}): ScheduledTask | undefined {
  const texts = textFieldsOf(row, "id", "name", "prompt", "org_id", "member_id");
  const [model, createdAt, missedAt] = [
    modelOf(row),
    numberOf(row.created_at),
    numberOf(row.missed_at),
  ];
  // `createdAt` is compared with null because 0 is a valid number here.
  if (!texts || !model || createdAt === null) return undefined;
  // Any other value, even an unknown one, counts as "app_closed". It matters just when `missed_at`
  // holds a number.
  const reason = row.missed_reason === "previous_run_running" ? row.missed_reason : "app_closed";
  // The flags lean different ways when a column is unreadable: `allowEverything` needs exactly 1,
  // so it stays off, while `enabled` and `notifyOnComplete` are on for anything but 0.
  return {
    id: texts.id,
    name: texts.name,
    prompt: texts.prompt,
    folder: textOf(row.folder) ?? null,
    model,
    organisation: texts.org_id,
    memberId: texts.member_id,
    createdAt,
    updatedAt: numberOf(row.updated_at),
    schedule: parseSchedule(jsonOf(row.schedule)),
    enabled: row.enabled !== 0,
    lastClaimedOccurrence: numberOf(row.last_claimed_occurrence),
    missed: missedAt === null ? null : { at: missedAt, reason },
    allowEverything: row.allow_everything === 1,
    allowedPermissions: parseAllowed(row.allowed_permissions),
    notifyOnComplete: row.notify_on_complete !== 0,
  };
}

export function runOf(row: Row = {}): ScheduledRun | undefined {
  const ids = textFieldsOf(row, "id", "task_id");
  const startedAt = numberOf(row.started_at);
  const status = RUN_STATUSES.find((known) => known === row.status);
  const trigger = TRIGGERS.find((known) => known === row.trigger);
  // An unknown status or trigger drops the run, whereas an unknown failure code or a missing model
  // becomes null.
  if (!ids || startedAt === null || !status || !trigger) return undefined;
  return {
    id: ids.id,
    taskId: ids.task_id,
    workspaceId: textOf(row.workspace_id) ?? null,
    sessionId: textOf(row.session_id) ?? null,
    occurrence: numberOf(row.occurrence),
    trigger,
    startedAt,
    endedAt: numberOf(row.ended_at),
    status,
    failureCode: FAILURE_CODES.find((known) => known === row.failure_code) ?? null,
    failure: textOf(row.failure) ?? null,
    chatDeleted: row.chat_deleted === 1,
    model: modelOf(row),
    needed: parseNeeded(row.needed),
    seen: typeof row.seen_at === "number",
  };
}

function parseAllowed(column: unknown): Allowance[] {
  const list = jsonOf(column);
  if (!Array.isArray(list)) return [];
  // An item without both texts is dropped by itself, and the other allowances stay.
  return list.flatMap((item) => textFieldsOf(item, "permission", "pattern") ?? []);
}

function parseNeeded(column: unknown): Needed | null {
  const stored = fieldsOf(jsonOf(column));
  const { permission, metadata } = stored;
  const [patterns, always] = [asTextList(stored.patterns), asTextList(stored.always)];
  if (typeof permission !== "string" || !patterns || !always) return null;
  // `neededOf` also cuts the stored metadata down to the fields it keeps.
  return neededOf({ permission, patterns, always, metadata });
}

function modelOf(row: Row): TaskModel | null {
  const ids = textFieldsOf(row, "model_provider", "model_id");
  return ids ? { providerID: ids.model_provider, modelID: ids.model_id } : null;
}

/**
 * NULL and text both give null, and so would a bigint.
 */
const numberOf = (column: unknown) => (typeof column === "number" ? column : null);
const jsonOf = (column: unknown) => jsonIn(textOf(column));
