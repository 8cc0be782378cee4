// Plugin tools take paths that the guards of the engine's own tools never see.
import { stat } from "node:fs/promises";
import { keptScratchDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import type { ToolContext } from "../engine-hooks.ts";
import { guardedPath } from "../folder-guards/guards.ts";
import { areaOf, areasFor } from "./areas.ts";
import type { PresentContext } from "./feature.ts";

export type OwnFile = Awaited<ReturnType<typeof ownPath>>;

/** The real path of a place that the chat may read, and the area it lies in. Throws for any other. */
export async function ownPath(
  { directory, worktree, env, chatOfCall }: PresentContext,
  path: string,
  { sessionID }: Pick<ToolContext, "sessionID">,
) {
  const chat = await chatOfCall(sessionID);
  const real = await guardedPath("read", path, { directory, worktree, sessionID: chat }, env);
  const areas = areasFor(directory, keptScratchDirFor(directory, env), env);
  return { path: real, area: areaOf(areas, real), areas };
}

/** The same for a file that must exist. */
export async function ownFile(...args: Parameters<typeof ownPath>): Promise<OwnFile> {
  const own = await ownPath(...args);
  const found = await stat(own.path).catch(() => undefined);
  if (!found) throw new Error(`${own.path} doesn't exist.`);
  if (!found.isFile()) throw new Error(`${own.path} is not a file.`);
  return own;
}
