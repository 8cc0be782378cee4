// Publishes a folder as one artifact: an entry page and the files it uses.
import { ownText } from "@ombrelay/foundation/values/text-in-utf8";
import type { PublishResult } from "@ombrelay/types/artifacts";
import { folderManifest } from "../../core/artifacts/content-state.ts";
import { readFolderFiles, walkFolder } from "../../core/artifacts/folder-walk.ts";
import { describeSkipped, MAX_NAMED_SKIPPED } from "../../core/artifacts/skipped-files.ts";
import { pathBelow } from "../../core/artifacts/targets.ts";
import type { ArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { artifactError } from "./failures.ts";
import { planFolder } from "./folder-plan.ts";
import { versionLimits } from "./offer.ts";
import { artifactTitle } from "./page-title.ts";
import { folderPathKey } from "./path-keys.ts";
import { realPlaceOf } from "./places.ts";
import { prepareFiles } from "./prepare.ts";
import {
  notesField,
  type Publication,
  placeOfRecord,
  recordPublish,
  rulesLeftOutNote,
  upload,
} from "./publication.ts";
import { folderReadFailure } from "./read-failures.ts";

/**
 * How many skipped files a refusal message names; a successful publish lists up to
 * `MAX_NAMED_SKIPPED` instead.
 */
const SKIPPED_IN_REFUSAL = 10;

type FolderFile = { path: string; contentType: string; bytes: Buffer };

/**
 * Publishes in a fixed order: plan and read the folder, check the approval, prepare the files,
 * then upload and record. A failure before `upload` leaves the cloud and the records as they were.
 */
export async function publishFolder(publication: Publication): Promise<PublishResult> {
  const { config, port } = publication;
  const place = await realPlaceOf(config, publication.path, "folder");
  const { root, canonical } = place;
  const { entry, skipped, files: planned } = await plannedFolder(port, place.path);
  const read = await readFolderFiles(place.path, planned).catch(refuseUnread);
  // The approval is checked on the files as read, before `preparedFolder` may change their bytes,
  // so the digest depends on the folder alone and not on what preparing does to it.
  publication.requireApproved(folderManifest(read));
  const { files, notes } = await preparedFolder(read);
  const entryPage = files.find(({ path }) => path === entry);
  if (!entryPage) {
    throw artifactError(500, "publish_failed", "The folder's entry page could not be read.");
  }
  const html = ownText(entryPage.bytes);

  // This comes before the upload because its `keyPath` goes into the path key that the version is
  // uploaded under, and `recordPublish` needs the same place afterwards.
  const recordPlace = await placeOfRecord(publication, place, pathBelow(root, place.path));
  const title = publication.title || artifactTitle(html, place.path);
  const { published, dataNotes, ruled } = await upload(publication, {
    pathKey: folderPathKey({ root, relative: recordPlace.keyPath }),
    title,
    entry,
    files: files.map(({ path, contentType, bytes }) => ({
      path,
      contentType,
      contentBase64: bytes.toString("base64"),
    })),
  });

  const recordNotes = await recordPublish(publication, place, {
    recordPlace,
    version: published,
    title,
    source: folderManifest(files),
    kind: "folder",
    html,
  });
  // Looks at the HTML pages other than the entry page, in their prepared form. It has to follow
  // the upload, which returns `ruled`.
  const rulesNotes = files
    .filter(({ path, contentType }) => contentType === "text/html" && path !== entry)
    .flatMap(({ path, bytes }) =>
      rulesLeftOutNote({ path, html: bytes.toString() }, { entry, ruled }),
    );
  // The list is cut but the count is not, so a caller can tell that more files were skipped than
  // are named.
  const leftOut = { skipped: skipped.slice(0, MAX_NAMED_SKIPPED), skippedCount: skipped.length };
  return {
    ...published,
    title,
    path: canonical || ".",
    files: files.length,
    ...(skipped.length > 0 && leftOut),
    ...notesField([...dataNotes, ...rulesNotes, ...recordNotes, ...notes]),
  };
}

/**
 * Always rejects, so as a `catch` handler it turns a failed walk or read into the folder's own
 * error and adds no fallback value for callers to handle.
 */
const refuseUnread = (error: unknown) => Promise.reject(folderReadFailure(error));

/**
 * Walks the folder and asks for the limits at the same time, as neither needs the other. Files the
 * walk skipped go into the plan, so that one list covers both stages.
 */
async function plannedFolder(port: ArtifactsPort, folder: string) {
  const [{ entries, skipped, truncated }, limits] = await Promise.all([
    walkFolder(folder).catch(refuseUnread),
    versionLimits(port),
  ]);
  const plan = planFolder(entries, { limits, alreadySkipped: skipped, truncated });
  if (plan.ok) return plan;
  const lines = describeSkipped(plan.skipped, { named: SKIPPED_IN_REFUSAL });
  const message = lines.length > 0 ? `${plan.message} Skipped: ${lines.join("; ")}.` : plan.message;
  // Passing a size or count limit answers 413; whatever else the plan refuses answers 400.
  const isOverCap = plan.code === "artifact_too_large" || plan.code === "too_many_files";
  throw artifactError(isOverCap ? 413 : 400, plan.code, message, plan.details);
}

const PREPARED_KINDS = new Map<string, "html" | "css" | "js">([
  ["text/html", "html"],
  ["text/css", "css"],
  ["text/javascript", "js"],
]);

/**
 * Gives back every file that was read, in the same order. HTML, CSS and JavaScript are sent
 * through `prepareFiles`, which also gets the paths of all files, including images and others that
 * are not prepared.
 */
async function preparedFolder(read: FolderFile[]) {
  const sources = read.flatMap(({ path, contentType, bytes }) => {
    // The lookup needs the exact content type: "text/html" is found, while "text/html;
    // charset=utf-8" would not be, and such a file would be published as it is.
    const kind = PREPARED_KINDS.get(contentType);
    return kind ? [{ kind, path, bytes }] : [];
  });
  const { changed, notes } = await prepareFiles(
    sources,
    "folder",
    read.map(({ path }) => path),
  );
  // `changed` is keyed by path, and a file without an entry there keeps the bytes that were read.
  const files = read.map((file) => ({ ...file, bytes: changed.get(file.path) ?? file.bytes }));
  return { files, notes };
}
