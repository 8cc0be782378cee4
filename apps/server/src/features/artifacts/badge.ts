// What the window's panel shows about one file: its publish badge, and the preview of a component.
import { stat } from "node:fs/promises";
import { basename, isAbsolute } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { MIB } from "@ombrelay/foundation/values/amounts";
import type { PublishBadge } from "@ombrelay/types/artifacts";
import { readGrantedFile, UnreadableFileError } from "../../core/artifacts/granted-file.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../core/http/errors.ts";
import {
  readRuntimePublishPermission,
  readStoredArtifactsAvailable,
} from "../../core/state/app-rows.ts";
import { findPublished, publishedFileKey } from "../../core/state/published-artifacts.ts";
import { idsFound } from "./cloud-answers.ts";
import { artifactError, notAFileError, notFoundError } from "./failures.ts";
import { artifactPathKey } from "./path-keys.ts";
import { namedPath, realPlaceOf } from "./places.ts";

/** The panel asks every few seconds, and the cloud's client only gives up after twelve. */
const WITHDRAWN_CHECK_TIMEOUT_MS = 2000;

const PREVIEW_CEILING_BYTES = 4 * MIB;

/**
 * Goes from the cheapest answer to the dearest: stored settings, then the record, then a digest of
 * the file, and the cloud last. A file without a record therefore never causes a lookup there.
 * Since availability is checked first, a bad path throws only where artifacts are available.
 */
export async function publishBadge(config: ServerConfig, named: string): Promise<PublishBadge> {
  if (!(await readStoredArtifactsAvailable(config))) return { available: false };
  const offer = { available: true, policy: await readRuntimePublishPermission(config) } as const;
  const { path, root, canonical } = await resolvePublishedFile(config, named);
  const key = await publishedFileKey(config, { workspace: root, relativePath: canonical });
  const { place, record } = await findPublished(config, key, path);
  if (!record) return { ...offer, published: null, changedSincePublish: false };

  // The fingerprint is taken out here, so the badge carries the rest of the record but not the
  // digest.
  const { fingerprint, ...published } = record;
  const changedSincePublish = (await digestOfFile(path)) !== fingerprint;
  const pathKey = artifactPathKey({ root, relative: place.keyPath });
  const isGone = await isWithdrawn(pathKey, published.id);
  // `withdrawn` is present only when true: spreading `false` adds no field.
  return { ...offer, published, changedSincePublish, ...(isGone && { withdrawn: true }) };
}

/** Somebody may have withdrawn it from another computer. In doubt, the record is believed. */
async function isWithdrawn(pathKey: string, id: string): Promise<boolean> {
  const answered = new AbortController();
  // Whatever settles first decides. With no port, the first entry is a plain undefined, so the
  // race ends without waiting. A lookup that fails, or takes longer than the timeout, also gives
  // undefined.
  const ids = await Promise.race([
    getArtifactsPort()?.findByPath(pathKey).then(idsFound),
    wait(WITHDRAWN_CHECK_TIMEOUT_MS, undefined, { signal: answered.signal }),
  ]).catch(() => undefined);
  // Stops the timer when the lookup was faster. The timer then rejects, but the race has already
  // settled and handles that rejection, so it surfaces nowhere.
  answered.abort();
  // An empty list is an answer and means withdrawn, while undefined means that nothing was learnt.
  return ids !== undefined && !ids.includes(id);
}

/** The page that publishing would make of a component. Nothing is sent or stored. */
export async function previewComponent(config: ServerConfig, named: string): Promise<string> {
  const { path, root, canonical } = await resolvePublishedFile(config, named);
  if (!/\.jsx$/i.test(path)) {
    throw new ApiError(400, "not_jsx", "Only a .jsx file is compiled for a preview.");
  }
  // Each failed read becomes the same 409. Only an `UnreadableFileError` has its own words shown;
  // other errors get a general phrase.
  const bytes = await readGrantedFile(path, { root, maxBytes: PREVIEW_CEILING_BYTES }).catch(
    (error) => {
      const why = error instanceof UnreadableFileError ? error.message : "could not be read";
      throw artifactError(409, "file_changed", `${canonical} ${why}.`);
    },
  );
  // Loaded only once a preview has its bytes, so asking for a badge doesn't load the compiler's
  // host.
  const { preparePageOffThread } = await import("./pages/compile-host.ts");
  const file = { kind: "jsx", bytes, title: basename(path) } as const;
  const prepared = await preparePageOffThread({ files: [file] });
  if ("error" in prepared) throw artifactError(400, "compile_failed", prepared.error);
  // One file was given, and its page is looked up under 0. If there is none, the preview is an
  // empty string, not an error.
  const html = "changed" in prepared && prepared.changed.get(0);
  return html ? new TextDecoder().decode(html) : "";
}

/**
 * The shared entry of badge and preview. The name must be absolute before it is resolved, and
 * whatever makes `stat` fail is reported as not found. The errors name the relative path.
 */
async function resolvePublishedFile(config: ServerConfig, named: string) {
  if (!isAbsolute(named))
    throw artifactError(400, "invalid_path", "Give the absolute path of the file.");
  const place = await realPlaceOf(config, await namedPath(named), "file");
  const found = await stat(place.path).catch(() => undefined);
  if (!found) throw notFoundError("file", place.target.relative);
  if (!found.isFile()) throw notAFileError(place.target.relative);
  return place;
}
