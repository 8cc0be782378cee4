// What the member may allow a task from now on. For an attached file that is only the file exactly
// as it was, or the folder that an archive was unpacked to, and never an inbox.
import { join } from "node:path";
import { foldersOverlap } from "@ombrelay/foundation/files/paths";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import {
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import { RUN_ATTACHED_FILE_PERMISSION } from "@ombrelay/types/run-permissions";
import type { Allowance, AllowScope, Needed } from "@ombrelay/types/scheduled-tasks";
import { INBOX_DIR } from "../../agent/environment/scratch-and-inbox.ts";
import { realPathOf } from "../../core/added-folders/real-place.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import { ApiError, invalidPayload } from "../../core/http/errors.ts";
import type { ScheduledTaskNeeds } from "./needs.ts";
import { NEEDS_PERSON } from "./run-rules.ts";

type Server = Pick<ScheduledTaskNeeds, "config" | "home">;

/** The allowances that answer what a run needed. Throws when there may be none. */
export async function allowancesToAdd(
  server: Server,
  needed: Needed | null,
  scope: AllowScope = "file",
): Promise<Allowance[]> {
  if (!needed) throw conflict("nothing_needed", "This run did not need a permission.");
  const { permission, patterns, always, metadata } = needed;
  const allowing = (list: string[]) => list.map((pattern) => ({ permission, pattern }));
  const refusal = NEEDS_PERSON.get(permission);
  if (refusal) {
    const isLocked = permission === EXECUTE_LOCKED_CAPABILITY_PERMISSION;
    throw conflict(isLocked ? "locked_capability" : "needs_person", refusal);
  }
  if (permission !== RUN_ATTACHED_FILE_PERMISSION)
    return allowing(always.length > 0 ? always : patterns);
  if (scope === "folder") return allowing([await folderPattern(server, metadata?.folder)]);
  if (patterns.some((pattern) => hasWildcard(withoutFingerprint(pattern)))) throw oddName("file");
  if (!patterns.every(hasFingerprint)) {
    throw invalidPayload(
      "An allowance for a file names the file as it is now, with its fingerprint, and this one has none.",
    );
  }
  return allowing(patterns);
}

async function folderPattern(server: Server, folder: string | undefined): Promise<string> {
  if (!folder) {
    throw conflict(
      "folder_not_offered",
      "Only the folder an archive was unpacked to can be allowed.",
    );
  }
  if (hasWildcard(folder)) throw oddName("folder");
  await refuseInbox(server, folder);
  return `${folder}/*`;
}

/** The added allowances come last, in place of those that they repeat. */
export const withAllowances = (stored: Allowance[], added: Allowance[]): Allowance[] => [
  ...stored.filter((old) => !added.some((one) => sameAllowance(old, one))),
  ...added,
];

function sameAllowance(a: Allowance, b: Allowance): boolean {
  if (a.permission !== b.permission) return false;
  if (a.permission !== EXECUTE_CAPABILITY_PERMISSION) return a.pattern === b.pattern;
  return capabilityOf(a.pattern) === capabilityOf(b.pattern);
}

/** Checks a list that the member edited by hand. */
export async function checkAttachedAllowances(server: Server, list: Allowance[]): Promise<void> {
  for (const { permission, pattern } of list) {
    if (permission !== RUN_ATTACHED_FILE_PERMISSION) continue;
    const folder = folderOfPattern(pattern);
    // No path holds a NUL character, and the system refuses to look for one that does.
    if (/[*?\0]/.test(folder ?? withoutFingerprint(pattern))) {
      throw invalidPayload("An allowance for an attached file is a file or one folder.");
    }
    if (folder) await refuseInbox(server, folder);
    else if (!hasFingerprint(pattern)) {
      throw invalidPayload(
        "An allowance for a file names the file as it is now, with its fingerprint.",
      );
    }
  }
}

async function refuseInbox({ config, home }: Server, folder: string): Promise<void> {
  const { inbox } = serverRoots({ configPath: config.configPath, home }).agent;
  const projects = config.workspaces.filter(isProject).map(({ path }) => path);
  if (!(await touchesInbox(folder, inbox, projects))) return;
  throw conflict(
    "inbox_not_allowed",
    "The inbox holds what members attach, so a scheduled task is never allowed to run everything in it.",
  );
}

/** Compares in lower case, since the disks of macOS and Windows ignore case. */
async function touchesInbox(folder: string, inboxRoot: string, projects: string[]) {
  const real = async (path: string) => (await realPathOf(process.cwd(), path)).toLowerCase();
  const target = await real(folder);
  const ofProjects = projects.map((project) => {
    const inbox = join(project, INBOX_DIR);
    return lookPatiently(project, () => real(inbox)).catch(() => inbox.toLowerCase());
  });
  const realInboxes = await Promise.all([real(inboxRoot), ...ofProjects]);
  if (realInboxes.some((inbox) => foldersOverlap(inbox, target))) return true;
  // The older inbox of a project that the server doesn't know.
  return withSlashes(target).includes(`/${withSlashes(INBOX_DIR).toLowerCase()}`);
}

const withSlashes = (path: string) => path.replaceAll("\\", "/");
const hasWildcard = (path: string) => /[*?]/.test(path);
const hasFingerprint = (pattern: string) => /#sha256:[0-9a-f]{64}$/i.test(pattern);
const withoutFingerprint = (pattern: string) => pattern.replace(/#sha256:[0-9a-f]*$/i, "");
const capabilityOf = (pattern: string) => pattern.replace(/#connection:[^#]*$/, "");

function folderOfPattern(pattern: string): string | null {
  const path = withSlashes(withoutFingerprint(pattern));
  return path.length > 2 && path.endsWith("/*") ? path.slice(0, -2) : null;
}

const conflict = (code: string, message: string) => new ApiError(409, code, message);

const oddName = (kind: AllowScope) =>
  conflict(
    "no_lasting_allowance",
    `This ${kind}'s name has a * or ? in it, so it is asked about every time.`,
  );
