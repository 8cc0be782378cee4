// The three steps of moving pages from another assistant: preview, place and, once the window has
// published a placed folder, import its records. Each request brings the whole bundle again.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { MOVE_BUNDLE_MAX_BASE64_CHARS } from "@ombrelay/types/limits";
import type { MovePreview } from "@ombrelay/types/move-bundle";
import * as z from "zod";
import { getArtifactsPort } from "../../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../../core/http/errors.ts";
import { MoveBundleError, readMoveBundle } from "./bundle.ts";
import { hasPerPersonRecords, movableRecords } from "./import-plan.ts";
import { importMovedRecords } from "./import-records.ts";
import { pagesChangedSinceMove, readMoveMap } from "./move-map.ts";
import { placeMovePages } from "./place.ts";

const id = z.string().min(1);
/**
 * The cap is on the base64 text, so an oversized bundle is refused before it is decoded.
 */
const WithBundle = z.object({ zipBase64: z.string().min(1).max(MOVE_BUNDLE_MAX_BASE64_CHARS) });
const PreviewBody = WithBundle.extend({ workspaceId: id.nullish() });
/**
 * A repeated source id does no harm, as placement goes through them as a set. One that the bundle
 * lacks is skipped there without an error.
 */
const PlaceBody = WithBundle.extend({
  workspaceId: id,
  sourceIds: z.array(z.string()).min(1).max(1000),
});
const ImportBody = WithBundle.extend({ sourceId: id, artifactId: id.max(100) });

type Needs = {
  /** Throws for an id that names no folder on this computer, and for a folder that is gone. */
  folderOf(workspaceId: string): Promise<string>;
};

export function createMove({ folderOf }: Needs) {
  // All workspaces share this queue, so a placement also waits for one into another folder. A
  // second `createMove` would have its own queue, and the two could overwrite each other's move
  // map.
  const placements = createJobQueue();
  return {
    async preview(body: unknown): Promise<MovePreview> {
      const { bundle, workspaceId } = await readRequest(body, PreviewBody);
      // Without a workspace there is no map to compare with, and `movedBefore` and
      // `changedInBrivane` are false for each page.
      const root = workspaceId && (await folderOf(workspaceId));
      // A preview leaves a broken map where it is and treats it as empty; only placing renames it.
      const map = root ? await readMoveMap(root) : undefined;
      const changed = root && map ? await pagesChangedSinceMove(root, map) : undefined;
      const pages = bundle.pages.map((page) => {
        // What is taken out here stays on the server. `facts` is all the rest, so a field added to
        // a page also reaches the window unless it is named here.
        const { reachesForClaude, files, documents, data, ...facts } = page;
        return {
          ...facts,
          fileCount: files.size,
          recordCount: movableRecords(page),
          dataStaysInClaude: bundle.format === 0 && page.uses.includes("db"),
          perPerson: hasPerPersonRecords(page),
          movedBefore: map?.folders.has(page.sourceId) ?? false,
          changedInBrivane: changed?.has(page.sourceId) ?? false,
        };
      });
      return { ...bundle, pages };
    },

    async place(body: unknown) {
      const { bundle, workspaceId, sourceIds } = await readRequest(body, PlaceBody);
      // Looked up before queueing, so an unknown workspace fails at once.
      const root = await folderOf(workspaceId);
      return await placements.run(() => placeMovePages(bundle, root, sourceIds));
    },

    async import(body: unknown) {
      const { bundle, sourceId, artifactId } = await readRequest(body, ImportBody);
      const page = bundle.pages.find((one) => one.sourceId === sourceId);
      if (!page) throw new ApiError(404, "page_not_found", "That page is not in this bundle.");
      return await importMovedRecords(getArtifactsPort(), page, artifactId);
    },
  };
}

async function readRequest<Body extends { zipBase64: string }>(
  body: unknown,
  shape: z.ZodType<Body>,
) {
  const { data } = shape.safeParse(body);
  if (!data)
    throw new ApiError(400, "invalid_request", "The request is not what this route takes.");
  try {
    // Node skips characters that aren't base64 instead of throwing, so a garbled string only shows
    // up when the bundle is read.
    return { ...data, bundle: await readMoveBundle(Buffer.from(data.zipBase64, "base64")) };
  } catch (cause) {
    // Only a bundle that can't be read is the request's fault. Other errors go on unchanged, so
    // that they don't pass for a 400.
    if (!(cause instanceof MoveBundleError)) throw cause;
    throw new ApiError(400, cause.code, "This is not a move bundle this app can read.", undefined, {
      cause,
    });
  }
}
