// Publishes one HTML page or one component.
import { basename } from "node:path";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { ownText } from "@ombrelay/foundation/values/text-in-utf8";
import type { PublishResult } from "@ombrelay/types/artifacts";
import { readGrantedFile, UnreadableFileError } from "../../core/artifacts/granted-file.ts";
import type { ArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { artifactError } from "./failures.ts";
import { versionLimits } from "./offer.ts";
import { artifactTitle } from "./page-title.ts";
import { artifactPathKey } from "./path-keys.ts";
import { type RealPlace, realPlaceOf } from "./places.ts";
import { prepareFiles } from "./prepare.ts";
import {
  listedTitle,
  notesField,
  type Publication,
  placeOfRecord,
  recordPublish,
  upload,
} from "./publication.ts";
import { fileReadFailure } from "./read-failures.ts";

/** Keeps a stray large file out of memory. The real cap is the cloud's, which enforces it. */
const READ_CEILING_BYTES = 64 * MIB;

/**
 * Reads the page, checks the approval, prepares it, uploads it and records the result. The title
 * and the recorded `html` come from the prepared page, while the approval and the recorded
 * `source` use the bytes as read.
 */
export async function publishPage(publication: Publication): Promise<PublishResult> {
  const place = await realPlaceOf(publication.config, publication.path, "file");
  const bytes = await readPage(publication.port, place);
  // This must stay ahead of preparing and uploading: it throws when a needed approval doesn't
  // match, and nothing has been sent by then.
  publication.requireApproved(bytes);
  const { page, notes } = await preparedPage(publication, place, bytes);
  const html = ownText(page);

  const recordPlace = await placeOfRecord(publication, place);
  const title = publication.title || artifactTitle(html, place.target.absolute);
  const { published, dataNotes } = await upload(publication, {
    pathKey: artifactPathKey({ root: place.root, relative: recordPlace.keyPath }),
    title,
    contentType: "text/html",
    contentBase64: page.toString("base64"),
  });

  const recordNotes = await recordPublish(publication, place, {
    recordPlace,
    version: published,
    title,
    source: bytes,
    kind: "file",
    html,
  });
  return {
    ...published,
    title,
    path: place.canonical,
    ...notesField([...recordNotes, ...dataNotes, ...notes]),
  };
}

/**
 * Returns the bytes of a page that isn't empty, or throws an error made for the caller. The path
 * in each message is the relative one.
 */
async function readPage(port: ArtifactsPort, { path, root, target }: RealPlace): Promise<Buffer> {
  const bytes = await readGrantedFile(path, { root, maxBytes: READ_CEILING_BYTES }).catch(
    async (error: unknown) => {
      // The cloud's limits are asked for only when the file is too large, since `fileReadFailure`
      // uses the limit in no other case.
      const isTooLarge = error instanceof UnreadableFileError && error.reason === "too-large";
      const cap = isTooLarge ? (await versionLimits(port)).maxBytes : READ_CEILING_BYTES;
      // The smaller of the two limits is reported. With a cloud limit of 16 MiB the message says
      // 16 MiB; with one of 100 MiB it says 64 MiB, because the read stops there anyway.
      throw fileReadFailure(error, target.relative, Math.min(cap, READ_CEILING_BYTES));
    },
  );
  if (bytes.length > 0) return bytes;
  const message = `${target.relative} is empty, so there is nothing to publish. Write the page first.`;
  throw artifactError(400, "empty_file", message);
}

/**
 * Turns a component or a page into the bytes to upload, using `prepareFiles` with a single file.
 */
async function preparedPage(publication: Publication, place: RealPlace, bytes: Buffer) {
  const { relative: path, absolute } = place.target;
  // The ending alone decides, in any case: `Card.JSX` is a component, and `card.tsx` is handled as
  // HTML.
  const isComponent = /\.jsx$/i.test(path);
  // A component has no title of its own, so a new version keeps the one that was given before.
  const given = publication.title || (isComponent && (await listedTitle(publication, place)));
  // An empty title, or the `false` that an HTML page without a title yields, falls through to the
  // file's name. This title goes to `prepareFiles` only; `publishPage` works out the published one
  // from the result.
  const title = given || basename(absolute);
  const file = { kind: isComponent ? "jsx" : "html", title, path, bytes } as const;
  const { changed, notes } = await prepareFiles([file], "page");
  // When preparing changed nothing there is no entry for the path, and the original bytes are
  // uploaded.
  return { page: changed.get(path) ?? bytes, notes };
}
