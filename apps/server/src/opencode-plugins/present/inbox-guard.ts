import type { Environment } from "@ombrelay/foundation/environment-values";
import { isInside } from "../../added-folders/inside.ts";
import { realPathNow, realPlacesOf } from "../../added-folders/real-place.ts";
import { INBOX_REFUSAL } from "./refusals.ts";
import { INBOX_DIR, keptInboxDirFor } from "./scratch-and-inbox.ts";
import { type BeforeToolCall, changedPaths } from "./tool-calls.ts";

/** Keeps the file tools from changing what members attached. */
export function createInboxGuard(
  directory: string,
  env: Environment = process.env,
): BeforeToolCall {
  const findPlaces = (path: string) => realPlacesOf(directory, path);

  return async ({ tool }, { args }, placesOf = findPlaces) => {
    const paths = changedPaths(tool, args);
    if (paths.length === 0) return;
    const inboxes = [INBOX_DIR, keptInboxDirFor(directory, env)].map(
      (inbox) => inbox && realPathNow(directory, inbox),
    );
    const targets = await Promise.all(paths.map(placesOf));
    const isAttached = (path: string) => inboxes.some((inbox) => inbox && isInside(inbox, path));
    if (targets.flat().some(isAttached)) throw new Error(INBOX_REFUSAL);
  };
}
