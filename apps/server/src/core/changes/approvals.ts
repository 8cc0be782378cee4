// Approvals: a member or an operator may have to allow a write before it changes anything.
import { randomUUID } from "node:crypto";
import { LONGEST_TIMER_MS } from "@ombrelay/foundation/async/timers";
import { shownName } from "@ombrelay/types/shown-text";
import type { ServerConfig } from "../config/server-config.ts";
import type { Actor } from "../http/actor.ts";
import { ApiError } from "../http/errors.ts";
import type { HttpRequest } from "../http/messages.ts";

export type ApprovalRequest = {
  /** The workspace's id, or `APP_RECORD_ID` for an app-wide setting. */
  workspaceId: string;
  /** Dotted lower-case words, such as "plugins.add". */
  action: string;
  /** One line for the person who decides. */
  summary: string;
  /** The absolute paths the write touches. */
  paths: string[];
  actor: Actor | { type: "remote" };
};

export type ApprovalResult = { allowed: boolean; id: string; reason?: string };

export type PendingApproval = ApprovalRequest & { id: string; requestedAt: number };

export type ApprovalService = ReturnType<typeof createApprovalService>;

export function createApprovalService({ mode, timeoutMs }: ServerConfig["approval"]) {
  type Decide = (allowed: boolean, reason?: string) => void;
  const waiting = new Map<string, { pending: PendingApproval; decide: Decide }>();

  return {
    /** The signal withdraws the request. */
    async requestApproval(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalResult> {
      const id = randomUUID();
      if (mode === "auto") return { allowed: true, id };
      return new Promise((answer) => {
        const decide: Decide = (allowed, reason) => {
          clearTimeout(timer);
          waiting.delete(id);
          answer({ allowed, id, reason });
        };
        // A pending approval must not keep a stopped server's process alive.
        const timer = setTimeout(
          () => decide(false, "timeout"),
          Math.min(timeoutMs, LONGEST_TIMER_MS),
        ).unref();
        waiting.set(id, { pending: { id, ...request, requestedAt: Date.now() }, decide });
        const withdraw = () => decide(false, "withdrawn");
        if (signal?.aborted) withdraw();
        else signal?.addEventListener("abort", withdraw);
      });
    },

    list: (): PendingApproval[] => [...waiting.values()].map(({ pending }) => pending),

    /** Returns undefined for a request that isn't pending. */
    respond(id: string, reply: "allow" | "deny"): { allowed: boolean } | undefined {
      const found = waiting.get(id);
      if (!found) return undefined;
      const allowed = reply === "allow";
      found.decide(allowed, allowed ? undefined : "denied");
      return { allowed };
    },
  };
}

type Caller = {
  approvals: ApprovalService;
  actor?: Actor;
  /** A caller who gives up takes the write for failed, so it must not be made later. */
  request?: Pick<HttpRequest, "signal">;
};

/** Waits for the write's approval; throws when it isn't given, before anything has changed. */
export async function requireApproval(
  { approvals, actor, request }: Caller,
  write: Omit<ApprovalRequest, "actor">,
): Promise<void> {
  const summary = shownName(write.summary);
  const asked = { ...write, summary, actor: actor ?? { type: "remote" as const } };
  const { allowed, id, reason } = await approvals.requestApproval(asked, request?.signal);
  if (allowed) return;
  throw new ApiError(403, "write_denied", "Write request denied", { requestId: id, reason });
}
