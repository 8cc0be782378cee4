// The signed-in member sees, changes and runs only their own tasks in the bound organisation.
import type { ScheduledTask, ScheduledTaskHooks } from "@ombrelay/types/scheduled-tasks";
import { ApiError } from "../../core/http/errors.ts";

type Owned = Pick<ScheduledTask, "memberId" | "organisation">;

/** Asks who is signed in now, and returns a test for their tasks. Without the hook all pass. */
export async function readScope(hooks?: ScheduledTaskHooks): Promise<(task: Owned) => boolean> {
  if (!hooks?.identity) return () => true;
  const identity = await hooks.identity();
  return ({ memberId, organisation }) =>
    memberId === identity?.memberId && organisation === identity.organisationId;
}

export const noSuchTask = () =>
  new ApiError(404, "scheduled_task_not_found", "There is no such scheduled task.");
