// The member's one-time approvals of what the agent wants to publish or withdraw. The agent's shell
// holds the same token as its tools, so only an approval that the window recorded proves that the
// member was asked.
import { isAbsolute, resolve } from "node:path";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { contentState } from "../../core/artifacts/content-state.ts";
import { isArtifactId } from "../../core/artifacts/targets.ts";
import { onArtifactsPortChange } from "../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../core/http/errors.ts";
import { namedPath } from "./places.ts";

/** The tool goes on the moment the member answers, so an older approval wasn't meant for it. */
export const APPROVAL_TTL_MS = 2 * 60_000;

/** Subjects for each kind. */
export const MAX_APPROVALS = 100;

/** The subject of a publish is an absolute path, and that of a withdraw an artifact's id. */
type Kind = "publish" | "withdraw";

export function createMemberApprovals(now = steadyNow) {
  /** By subject: when each of its approvals expires. */
  const held = { publish: new Map<string, number[]>(), withdraw: new Map<string, number[]>() };

  const keyOf = (kind: Kind, subject: string, state: string) =>
    kind === "publish" ? `${resolve(subject)}\n${state}` : subject;
  const live = (expiries: number[] = []) => expiries.filter((expiry) => expiry > now());

  function keep(kind: Kind, key: string, expiries: number[]) {
    if (expiries.length > 0) held[kind].set(key, expiries);
    else held[kind].delete(key);
  }

  return {
    /** `state` is the one of a page's content that the member has agreed to. */
    grantApproval(kind: Kind, subject: string, state = ""): void {
      const subjects = held[kind];
      for (const [key, expiries] of subjects) keep(kind, key, live(expiries));
      const [oldest = ""] = subjects.keys();
      if (subjects.size >= MAX_APPROVALS) subjects.delete(oldest);
      const key = keyOf(kind, subject, state);
      keep(kind, key, [...(subjects.get(key) ?? []), now() + APPROVAL_TTL_MS]);
    },

    /** Uses up one approval, and returns whether there was one. */
    consumeApproval(kind: Kind, subject: string, state = ""): boolean {
      const key = keyOf(kind, subject, state);
      const expiries = live(held[kind].get(key));
      keep(kind, key, expiries.slice(1));
      return expiries.length > 0;
    },

    clearApprovals(): void {
      held.publish.clear();
      held.withdraw.clear();
    },
  };
}

/** The desktop's port is one for the process, and the approvals are for what goes through it. */
export const memberApprovals = createMemberApprovals();
onArtifactsPortChange(memberApprovals.clearApprovals);

/** Records the approval that the member's window sent. */
export async function recordApproval({ permission, id, path }: Record<string, unknown>) {
  const { grantApproval } = memberApprovals;
  if (permission === "withdraw" && typeof id === "string" && isArtifactId(id)) {
    return grantApproval(permission, id.trim());
  }
  if (permission === "publish" && typeof path === "string" && isAbsolute(path)) {
    const page = await namedPath(path);
    return grantApproval(permission, page, await contentState(page));
  }
  const message =
    "Give permission publish and the absolute path of the file or folder, or withdraw and the artifact's id.";
  throw new ApiError(400, "invalid_approval", message);
}
