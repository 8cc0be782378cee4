// Plugin tools take paths that the guards of the engine's own tools never see.
import { stat } from "node:fs/promises";
import type { ToolContext } from "../engine-hooks.ts";
import { areaOf, areasFor } from "./areas.ts";
import type { PresentContext } from "./feature.ts";
import { guardedPath } from "./guards.ts";
import { keptScratchDirFor } from "./scratch-and-inbox.ts";

export type OwnFile = Awaited<ReturnType<typeof ownFile>>;

/** The real path of a file that the chat may read, and the area it lies in. Throws for any other. */
export async function ownFile(
  { directory, worktree, env, chatOfCall }: PresentContext,
  path: string,
  { sessionID }: Pick<ToolContext, "sessionID">,
) {
  const chat = await chatOfCall(sessionID);
  const real = await guardedPath("read", path, { directory, worktree, sessionID: chat }, env);
  const found = await stat(real).catch(() => undefined);
  if (!found) throw new Error(`${real} doesn't exist.`);
  if (!found.isFile()) throw new Error(`${real} is not a file.`);
  const areas = areasFor(directory, keptScratchDirFor(directory, env), env);
  return { path: real, area: areaOf(areas, real), areas };
}
