// Nobody answers a run's permission requests, so the rules of its chat decide them all in advance.
// The last matching rule wins.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import {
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

type Allowed = Pick<ScheduledTask, "allowEverything" | "allowedPermissions">;

export function runRules(task: Allowed, agentRules: readonly PermissionRule[]): PermissionRule[] {
  const everything = [{ permission: "*", pattern: "*" }];
  const allowing = (list: Allowance[]) => list.map((one) => ({ ...one, action: "allow" as const }));
  return [
    ...allowing(task.allowEverything ? everything : task.allowedPermissions),
    // An attached file runs only when that very file, or its unpacked folder, was allowed.
    { permission: RUN_ATTACHED_FILE_PERMISSION, pattern: "*", action: "ask" },
    ...allowing(allowancesFor(task, RUN_ATTACHED_FILE_PERMISSION)),
    { permission: RUN_OUTSIDE_SANDBOX_PERMISSION, pattern: "*", action: "deny" },
    ...agentRules.filter(outranksAllowances),
  ];
}

/** Folder grants are among these because they are exceptions to the denials before them. */
function outranksAllowances({ permission, pattern, action }: PermissionRule): boolean {
  if (action === "allow") return permission === "external_directory" && pattern !== "*";
  const needsPerson =
    permission === "publish" || permission === EXECUTE_LOCKED_CAPABILITY_PERMISSION;
  return action === "deny" || needsPerson;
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
