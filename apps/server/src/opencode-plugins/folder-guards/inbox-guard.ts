/*
 * Builds a guard that compares the paths a call changes or starts with the folders of attached
 * files, links resolved. Mere reading passes, since only write tools' paths and started programs
 * are looked at. Unpacked archives count for started programs alone, so the file tools may change
 * them as far as this guard goes.
 */
import { join } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import {
  INBOX_DIR,
  keptInboxDirFor,
  keptScratchDirFor,
  UNPACKED_DIR,
} from "../../agent/environment/scratch-and-inbox.ts";
import { isInside } from "../../core/added-folders/inside.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { ATTACHED_PROGRAM_REFUSAL, INBOX_REFUSAL } from "./refusals.ts";
import { type Guard, judgePlaces, type ToolCall, WRITE_TOOLS } from "./tool-calls.ts";

/**
 * Keeps the file tools from changing what members attached, and the shell from running it without the
 * member's yes.
 */
export function createInboxGuard(directory: string, env: Environment = process.env): Guard {
  const refuseIn = async (
    folders: readonly (string | undefined)[],
    call: ToolCall,
    paths: readonly string[],
    refusal: string,
  ) => {
    if (paths.length === 0) return;
    // Resolved anew for each call, so a link put there meanwhile counts. A folder that is
    // undefined stays so and is skipped below.
    const real = folders.map((folder) => folder && realPathNow(directory, folder));
    await judgePlaces(call, paths, (place) => {
      if (real.some((folder) => folder && isInside(folder, place))) throw new Error(refusal);
    });
  };
  return async (call) => {
    const inboxes = [INBOX_DIR, keptInboxDirFor(directory, env)];
    const scratch = keptScratchDirFor(directory, env);
    const foreign = [...inboxes, scratch && join(scratch, UNPACKED_DIR)];
    const changed = WRITE_TOOLS.includes(call.tool) ? call.paths : [];
    await refuseIn(inboxes, call, changed, INBOX_REFUSAL);
    await refuseIn(foreign, call, call.started, ATTACHED_PROGRAM_REFUSAL);
  };
}
