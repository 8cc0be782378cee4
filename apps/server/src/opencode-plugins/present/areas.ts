import { join } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { INBOX_DIR, keptInboxDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { isInside } from "../../core/added-folders/inside.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";

/** The real paths of a project's folder, its inboxes and its scratch folder. */
export type Areas = {
  workspace: string;
  inbox: string;
  agentInbox: string | undefined;
  scratch: string | undefined;
};

export function areasFor(
  directory: string,
  scratchDir: string | undefined,
  env: Environment = process.env,
): Areas {
  const workspace = realPathNow(directory, ".");
  const agentInbox = keptInboxDirFor(directory, env);
  return {
    workspace,
    inbox: join(workspace, INBOX_DIR),
    agentInbox: agentInbox && realPathNow(directory, agentInbox),
    scratch: scratchDir && realPathNow(directory, scratchDir),
  };
}

/** The area a real path lies in. Where one area holds another, the inner one decides. */
export function areaOf({ workspace, inbox, agentInbox, scratch }: Areas, path: string) {
  const holds = (folder: string | undefined) => folder !== undefined && isInside(folder, path);
  if (holds(inbox) || holds(agentInbox)) return "inbox";
  if (!scratch || !holds(scratch)) return holds(workspace) ? "workspace" : undefined;
  return holds(workspace) && !isInside(workspace, scratch) ? "workspace" : "scratch";
}
