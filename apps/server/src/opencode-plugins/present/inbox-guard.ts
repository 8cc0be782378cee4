/*
 * Builds a guard that lets calls of non-writing tools and calls without paths pass, and otherwise
 * throws the inbox refusal when a judged place lies inside either inbox folder.
 */
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { isInside } from "../../core/added-folders/inside.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { INBOX_REFUSAL } from "./refusals.ts";
import { INBOX_DIR, keptInboxDirFor } from "./scratch-and-inbox.ts";
import { type Guard, judgePlaces, WRITE_TOOLS } from "./tool-calls.ts";

/** Keeps the file tools from changing what members attached. */
export function createInboxGuard(directory: string, env: Environment = process.env): Guard {
  return async (call) => {
    if (!WRITE_TOOLS.includes(call.tool) || call.paths.length === 0) return;
    // Worked out again for each call. An inbox without a path stays falsy here and is skipped
    // below.
    const inboxes = [INBOX_DIR, keptInboxDirFor(directory, env)].map(
      (inbox) => inbox && realPathNow(directory, inbox),
    );
    await judgePlaces(call, call.paths, (place) => {
      if (inboxes.some((inbox) => inbox && isInside(inbox, place))) throw new Error(INBOX_REFUSAL);
    });
  };
}
