// Builds the handlers of all writes, so that none can skip or reorder a step: the server is
// writable, the caller may write, the workspace, the body, the approval, the change, the audit
// entry, the reload events, the response.
import { randomUUID } from "node:crypto";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { isResponse } from "../http/answers.ts";
import { requireClientScope } from "../http/authentication.ts";
import { readJsonObjectBody } from "../http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../http/errors.ts";
import type { HttpResponse } from "../http/messages.ts";
import type { RouteContext, RouteHandler } from "../http/routing.ts";
import { APP_RECORD_ID } from "../state/runtime-database.ts";
import type { ResolveWorkspace } from "../workspaces/resolve.ts";
import { requireApproval } from "./approvals.ts";
import { recordAudit } from "./audit-log.ts";
import { emitToEveryProject, type ReloadReason, type ReloadTrigger } from "./reload-events.ts";

/** A value to send as JSON, or a complete response. */
type Answer = object | Promise<object>;

export type WriteContext = RouteContext & {
  /** The JSON body. Anything but an object reads as an empty one. */
  readBody(): Promise<Record<string, unknown>>;
};

/**
 * Describes a write to a workspace. Validate the request before returning this, so that the member
 * is never asked to approve a malformed one.
 */
export type WorkspaceWrite = {
  /** What the approval and the audit entry call it, such as "plugins.add". */
  action: string;
  /** What the member is asked to approve; null when no approval is needed. */
  approval: { summary: string; paths: string[] } | null;
  /** May return a response instead, when it finds that nothing can or needs to be changed. */
  change(): Promise<WorkspaceChange | HttpResponse>;
};

export type WorkspaceChange = {
  /** The audit entry, in the past tense; null for none. */
  audit: { target: string; summary: string } | null;
  /** What the running engine must reload to see; often nothing. */
  reload: { reason: ReloadReason; trigger: ReloadTrigger }[];
  answer(): Answer;
};

/**
 * The handler of a write to the workspace that ":id" names. `plan` may return a response instead,
 * when the request needs no change.
 */
export function workspaceWrite(
  resolveWorkspace: ResolveWorkspace,
  plan: (
    context: WriteContext & { workspace: WorkspaceInfo },
  ) => Promise<WorkspaceWrite | HttpResponse>,
): RouteHandler {
  return async (context) => {
    const write = beginWrite(context);
    const workspace = await resolveWorkspace(context.config, context.params["id"] ?? "");
    const planned = await plan({ ...write, workspace });
    if (isResponse(planned)) return planned;
    const { action, approval } = planned;
    if (approval) {
      await requireApproval(context, { workspaceId: workspace.id, action, ...approval });
    }
    const changed = await planned.change();
    if (isResponse(changed)) return changed;
    if (changed.audit) await auditChange(context, workspace, { action, ...changed.audit });
    for (const { reason, trigger } of changed.reload) {
      emitToEveryProject(context, reason, trigger, workspace);
    }
    return responseOf(await changed.answer());
  };
}

/** Describes a write to an app-wide setting. It gets no audit entry. */
export type AppWrite = {
  action: string;
  /** What the member is asked. */
  summary: string;
  change(): Answer;
};

/** The handler of a write to an app-wide setting. */
export function appWrite(
  plan: (context: WriteContext) => Promise<AppWrite | HttpResponse>,
): RouteHandler {
  return async (context) => {
    const planned = await plan(beginWrite(context));
    if (isResponse(planned)) return planned;
    const { action, summary } = planned;
    await requireApproval(context, { workspaceId: APP_RECORD_ID, action, summary, paths: [] });
    return responseOf(await planned.change());
  };
}

/**
 * The handler of any other write: one without approval, or with an approval and an audit entry for
 * each file. It calls `requireApproval` and `auditChange` itself as needed.
 */
export function plainWrite(change: (context: WriteContext) => Answer): RouteHandler {
  return async (context) => responseOf(await change(beginWrite(context)));
}

function beginWrite(context: RouteContext): WriteContext {
  ensureWritable(context.config);
  requireClientScope(context, "collaborator");
  return {
    ...context,
    readBody: () => readJsonObjectBody(context.request),
  };
}

const responseOf = (answer: object) => (isResponse(answer) ? answer : jsonResponse(answer));

export function ensureWritable({ readOnly }: Pick<ServerConfig, "readOnly">): void {
  if (readOnly) throw new ApiError(403, "read_only", "Server is read-only");
}

/**
 * Adds a change to the workspace's log, in the name of whoever made the request. The change is made
 * already, so it must not be reported as failed when the log can't be written.
 */
export async function auditChange(
  { actor }: Pick<RouteContext, "actor">,
  workspace: Pick<WorkspaceInfo, "id" | "path">,
  { action, target, summary }: { action: string; target: string; summary: string },
): Promise<void> {
  try {
    await recordAudit(workspace.path, {
      id: randomUUID(),
      workspaceId: workspace.id,
      actor: actor ?? { type: "remote" },
      action,
      target,
      summary,
      timestamp: Date.now(),
    });
  } catch (error) {
    console.error(`[ombrelay-server] could not audit "${summary}":`, error);
  }
}

/** A field's trimmed text; empty when there is none. */
export function readStringField(value: unknown, field: string): string {
  return nonBlank(fieldsOf(value)[field]) ?? "";
}

/** A field's trimmed text. Throws 400 when there is none, or when it is too long. */
export function readRequiredText(value: unknown, field: string, maxLength: number): string {
  const text = readStringField(value, field);
  if (!text) throw invalidPayload(`${field} is required`);
  if (text.length <= maxLength) return text;
  throw invalidPayload(`${field} must be ${maxLength} characters or fewer`);
}
