// Nobody answers a run's permission requests, so its task's rules do. They judge only what the engine
// asks about, so they lift no denial, and the last matching one wins.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { PUBLISH_PERMISSION, WITHDRAW_PERMISSION } from "@ombrelay/types/artifacts";
import {
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import {
  OFFER_REPORT_PERMISSION,
  RUN_ATTACHED_FILE_PERMISSION,
  RUN_OUTSIDE_SANDBOX_PERMISSION,
} from "@ombrelay/types/run-permissions";
import type {
  Allowance,
  Needed,
  NeededMetadata,
  RunAllowances,
  ScheduledTask,
} from "@ombrelay/types/scheduled-tasks";
import type { PermissionRule } from "../../core/engine-client/client.ts";

/** What only a person can answer, and why no task can be allowed it. */
export const NEEDS_PERSON: ReadonlyMap<string, string> = new Map([
  [
    EXECUTE_LOCKED_CAPABILITY_PERMISSION,
    "This tool sends something to other people, so a scheduled task is never allowed to run it.",
  ],
  [
    PUBLISH_PERMISSION,
    "Here you have to approve every publication yourself, so a scheduled task can't publish. Ask the agent to publish in a chat.",
  ],
  [
    WITHDRAW_PERMISSION,
    "Withdrawing this page deletes what others saved in it, so a scheduled task is never allowed it. Ask the agent to withdraw it in a chat.",
  ],
  [
    OFFER_REPORT_PERMISSION,
    "Only you can write the report, so a scheduled task is never allowed to open one.",
  ],
]);

type Allowed = Pick<ScheduledTask, "allowEverything" | "allowedPermissions">;

export function runRules(task: Allowed): PermissionRule[] {
  const everything = [{ permission: "*", pattern: "*" }];
  const allowing = (list: Allowance[]) => list.map((one) => ({ ...one, action: "allow" as const }));
  const asking = (permission: string) => ({ permission, pattern: "*", action: "ask" }) as const;
  return [
    ...allowing(task.allowEverything ? everything : task.allowedPermissions),
    // An attached file runs only when that very file, or its unpacked folder, was allowed.
    asking(RUN_ATTACHED_FILE_PERMISSION),
    ...allowing(allowancesFor(task, RUN_ATTACHED_FILE_PERMISSION)),
    { permission: RUN_OUTSIDE_SANDBOX_PERMISSION, pattern: "*", action: "deny" },
    ...NEEDS_PERSON.keys().map(asking),
  ];
}

export const runAllowancesOf = (task: Allowed): RunAllowances => ({
  allowEverything: task.allowEverything,
  capabilities: allowancesFor(task, EXECUTE_CAPABILITY_PERMISSION).map(({ pattern }) => pattern),
});

const allowancesFor = ({ allowedPermissions }: Allowed, permission: string) =>
  allowedPermissions.filter((allowance) => allowance.permission === permission);

/** What a run keeps of the permission request that ended it. */
export function neededOf(request: Omit<Needed, "metadata"> & { metadata: unknown }): Needed {
  const { permission, patterns, always } = request;
  const metadata = neededMetadata(permission, request.metadata);
  return { permission, patterns, always, ...(metadata && { metadata }) };
}

function neededMetadata(permission: string, metadata: unknown): NeededMetadata | undefined {
  if (permission !== RUN_ATTACHED_FILE_PERMISSION || !isRecord(metadata)) return undefined;
  const kept: NeededMetadata = {};
  for (const field of ["file", "path", "origin", "archive", "command"] as const) {
    const value = metadata[field];
    if (typeof value === "string") kept[field] = value;
  }
  const folder =
    kept.path && kept.origin === "unpacked" && unpackedFolderOf(kept.path, kept.archive);
  return folder ? { ...kept, folder } : kept;
}

/** An archive is unpacked to ".../unpacked/CHAT/ARCHIVE". */
function unpackedFolderOf(path: string, archive?: string): string | undefined {
  if (!archive) return undefined;
  const names = path.split(/[\\/]/);
  const at = names.findIndex((name, index) => name === "unpacked" && names[index + 2] === archive);
  return at < 0 ? undefined : names.slice(0, at + 3).join("/");
}
