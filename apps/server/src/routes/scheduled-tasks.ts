// The member's scheduled tasks and their runs.
import { Readable } from "node:stream";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { parseSchedule } from "@ombrelay/types/schedule";
import type { Allowance, TaskModel } from "@ombrelay/types/scheduled-tasks";
import { plainWrite, readRequiredText, readStringField } from "../core/changes/write-steps.ts";
import { createResponse } from "../core/http/answers.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import type { NewTask, TaskChange } from "../features/scheduled-tasks/operations.ts";
import type { ScheduledTasks } from "../features/scheduled-tasks/service.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * The most characters each text may have, keyed by its field name in the body. The name limit is
 * inclusive: 120 characters pass and 121 are refused.
 */
const LONGEST = {
  name: 120,
  prompt: 100_000,
  providerID: 200,
  modelID: 200,
  permission: 200,
  pattern: 2000,
};

type Body = Record<string, unknown>;

/**
 * The create and edit handlers read and check the whole body before calling `use`, so input
 * refused by the readers below never reaches the task operations. Writes are wrapped in plainWrite
 * and return either a plain object or, where the status must be 201, a finished response.
 */
export function createScheduledTaskRoutes({ use }: Pick<ScheduledTasks, "use">): RouteHandlers {
  return {
    "GET /scheduled-tasks": async () => {
      const pieces = await use((tasks) => tasks.listAsJson());
      // The length has to be known before streaming starts, because the pieces are never joined.
      // It matches what is sent only if each piece's length counts bytes.
      const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
      const headers = { "Content-Type": "application/json", "Content-Length": String(length) };
      // Readable.from makes an object stream by default; switching that off makes this a stream of
      // bytes.
      return createResponse({ headers, content: Readable.from(pieces, { objectMode: false }) });
    },

    "POST /scheduled-tasks": plainWrite(async ({ readBody }) => {
      const input = newTaskIn(await readBody());
      return created(await use((tasks) => tasks.create(input)));
    }),

    "PATCH /scheduled-tasks/:id": plainWrite(async (context) => {
      const change = changeIn(await context.readBody());
      return { item: await use((tasks) => tasks.update(idIn(context), change)) };
    }),

    "DELETE /scheduled-tasks/:id": plainWrite(async (context) => {
      await use((tasks) => tasks.delete(idIn(context)));
      return { ok: true };
    }),

    "GET /scheduled-tasks/:id/runs": async (context) => {
      // The default is applied before the bounds, and with ?? rather than ||, so a limit of 0
      // becomes 1 and not 20. A limit of 500 becomes 100.
      const limit = Math.min(Math.max(countIn(context.url, "limit") ?? 20, 1), 100);
      const offset = countIn(context.url, "offset") ?? 0;
      return jsonResponse(await use((tasks) => tasks.runsPage(idIn(context), limit, offset)));
    },

    "POST /scheduled-tasks/:id/run": plainWrite(async (context) =>
      created(await use((tasks) => tasks.runNow(idIn(context)))),
    ),

    "POST /scheduled-task-runs/:id/allow": plainWrite(async (context) => {
      // The body is optional: when reading it fails, the request is handled as if it named neither
      // field.
      const { scope, runAgain } = await context.readBody().catch((): Body => ({}));
      if (scope !== undefined && scope !== "file" && scope !== "folder") {
        throw invalidPayload("scope must be file or folder");
      }
      const id = idIn(context);
      // Only the literal true starts another run. Other values, such as the text "true", just
      // record the allowance and answer with the item alone.
      if (runAgain !== true) return { item: await use((tasks) => tasks.allowNeeded(id, scope)) };
      const { task, run } = await use((tasks) => tasks.allowAndRunAgain(id, scope));
      return jsonResponse({ item: task, run }, 201);
    }),

    "POST /scheduled-task-runs/:id/seen": plainWrite(async (context) => ({
      item: await use((tasks) => tasks.markSeen(idIn(context))),
    })),

    "POST /scheduled-task-runs/:id/run-again": plainWrite(async (context) =>
      created(await use((tasks) => tasks.runAgain(idIn(context)))),
    ),

    "POST /scheduled-tasks/:id/dismiss-missed": plainWrite(async (context) => ({
      item: await use((tasks) => tasks.dismissMissed(idIn(context))),
    })),
  };
}

/**
 * A missing parameter becomes an empty id, so the operations get a string in either case.
 */
const idIn = ({ params }: RouteContext) => params["id"] ?? "";

const created = (item: object) => jsonResponse({ item }, 201);

function countIn({ searchParams }: URL, name: string): number | undefined {
  // An absent parameter is null, which Number would turn into 0; passing undefined gives NaN
  // instead, so the caller's default applies. A parameter that is present but empty still counts
  // as 0.
  const value = Number(searchParams.get(name) ?? undefined);
  // Fractions, negatives and NaN are treated as absent rather than refused. A huge whole number
  // such as 1e30 passes the test and is cut to the largest integer that a number holds exactly.
  return Number.isInteger(value) && value >= 0
    ? Math.min(value, Number.MAX_SAFE_INTEGER)
    : undefined;
}

function newTaskIn(body: Body): NewTask {
  // Checked here as well as in modelOf so that a missing model gets a sentence of its own. Being
  // first, it also decides what a body with several faults is told.
  if (!isRecord(body.model)) throw invalidPayload("model is required");
  return {
    name: requiredText(body, "name"),
    prompt: requiredText(body, "prompt"),
    folder: nonBlank(body.folder) ?? null,
    model: modelOf(body.model),
    memberId: readStringField(body, "memberId"),
    schedule: scheduleOf(body.schedule),
    allowEverything: flagOf(body, "allowEverything"),
    notifyOnComplete: flagOf(body, "notifyOnComplete"),
  };
}

/**
 * Fields guarded by `in` are left out of the change when the body doesn't name them. Without the
 * guard an edit of the schedule alone would be refused for lacking a name, and the folder would be
 * cleared to null. The flags and the schedule are passed as undefined when absent, which the
 * update has to take as "leave as it is".
 */
const changeIn = (body: Body): TaskChange => ({
  enabled: flagOf(body, "enabled"),
  schedule: scheduleOf(body.schedule),
  allowEverything: flagOf(body, "allowEverything"),
  ...("allowedPermissions" in body && { allowedPermissions: allowedOf(body.allowedPermissions) }),
  notifyOnComplete: flagOf(body, "notifyOnComplete"),
  ...("name" in body && { name: requiredText(body, "name") }),
  ...("prompt" in body && { prompt: requiredText(body, "prompt") }),
  ...("folder" in body && { folder: nonBlank(body.folder) ?? null }),
  ...("model" in body && { model: modelOf(body.model) }),
});

const requiredText = (body: Body, field: keyof typeof LONGEST) =>
  readRequiredText(body, field, LONGEST[field]);

/**
 * Null is refused rather than read as absent, so { enabled: null } is an error while leaving the
 * field out is not.
 */
function flagOf(body: Body, field: string): boolean | undefined {
  const value = body[field];
  if (value === undefined || typeof value === "boolean") return value;
  throw invalidPayload(`${field} must be true or false`);
}

function modelOf(value: unknown): TaskModel {
  if (!isRecord(value)) throw invalidPayload("model must be a model");
  // The model is rebuilt from its two ids, so other keys in the body are dropped.
  return { providerID: requiredText(value, "providerID"), modelID: requiredText(value, "modelID") };
}

function scheduleOf(value: unknown) {
  // Null means the same as absent here, so an edit can't clear a schedule by sending null.
  if (value === undefined || value === null) return undefined;
  const schedule = parseSchedule(value);
  if (!schedule) throw invalidPayload("schedule is not a valid schedule");
  return schedule;
}

function allowedOf(list: unknown): Allowance[] {
  if (!Array.isArray(list)) throw invalidPayload("allowedPermissions must be a list");
  // The first bad item throws, so the list is taken whole or not at all.
  return list.map((item) => {
    if (!isRecord(item)) {
      throw invalidPayload("allowedPermissions must hold permission and pattern pairs");
    }
    // The text comes back trimmed, which is why " * " is caught by the comparison below.
    const permission = requiredText(item, "permission");
    // Allowing everything is a setting of its own.
    if (permission === "*") throw invalidPayload("An allowance names one permission, not *.");
    return { permission, pattern: requiredText(item, "pattern") };
  });
}
