// A published artifact as text for the agent: a header, a folder's file names, the page, its records.
// It is read as the member, so the cloud alone decides what may be read.
import { KIB } from "@ombrelay/foundation/values/amounts";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ArtifactsPort, CloudAnswer } from "../../../core/desktop-slots/artifacts-port.ts";
import { askCloud, READ_WORDS } from "../cloud-answers.ts";
import { htmlToText } from "./html-to-text.ts";
import { artifactIdOf } from "./links.ts";
import { recordLines, SOMEONE_WHO_LEFT } from "./record-lines.ts";
import { ownerOf, refusalOf } from "./refusals.ts";
import { oneLine } from "./visible-text.ts";

/** For the page's text and the records together. */
export const READ_CAP_BYTES = 100 * KIB;
/**
 * Worked out from the cap so that the two can't disagree: it reads "[cut at 100 KiB]".
 */
const CUT_NOTE = `[cut at ${READ_CAP_BYTES / KIB} KiB]`;
const LINK_LIMIT = 300;
const LISTED_FILES = 100;
const LISTED_NAME_LIMIT = 120;

export type ReadPort = NonNullable<ArtifactsPort["read"]>;
/**
 * `records` is absent when there are none, true when the text ends with them, and "unread" when
 * they couldn't be fetched.
 */
export type ArtifactText = {
  id: string;
  truncated: boolean;
  text: string;
  records?: true | "unread";
};
type Artifact = Record<string, unknown>;

/** Throws an `ApiError` whose message is the sentence for the model. */
export async function readArtifact(port: ReadPort, linkOrId: string): Promise<ArtifactText> {
  // A link that isn't on this console throws here, before anything is asked of the cloud.
  const id = artifactIdOf(linkOrId, await port.consoleOrigin());
  const found = await askCloud(() => port.get(id), READ_WORDS);
  const artifact = found.json;
  if (found.status !== 200 || !isRecord(artifact)) throw refusalOf(found);
  // The content arrives as plain text, so the body of a refusal has to be parsed as JSON before
  // `refusalOf` can use it.
  const { status, text: html } = await askCloud(() => port.content(id), READ_WORDS);
  if (status !== 200) throw refusalOf({ status, json: jsonIn(html) });

  // Undefined means the records couldn't be read, while an empty list means there are none. The
  // difference is kept for the result below.
  const collections = await listFrom(() => askForRecords(port, id), "collections");
  const records = recordLines(collections ?? []);
  // The records are measured first because the page gets what they leave. Each line counts one
  // byte more for its line break: lines of 10 and 20 bytes take 32, leaving 102,368 for the page.
  const recordsBytes = records.reduce((sum, line) => sum + Buffer.byteLength(line) + 1, 0);
  const { text, truncated } = htmlToText(html, { maxBytes: READ_CAP_BYTES - recordsBytes });
  // Only a folder has an `entry`, so a single page costs no request for file names.
  const isFolder = typeof artifact.entry === "string";
  const folder = isFolder
    ? folderLines(artifact, await listFrom(() => port.files(id), "files"))
    : [];

  // The header and folder lines form one section and don't count towards the cap. Sections are
  // parted by a blank line.
  const sections = [[...headerLines(artifact), ...folder].join("\n"), text];
  if (truncated) sections.push(CUT_NOTE);
  if (records.length > 0) sections.push(records.join("\n"));
  return {
    id,
    truncated,
    text: sections.join("\n\n"),
    ...(records.length > 0 && { records: true }),
    ...(!collections && { records: "unread" }),
  };
}

/** An older cloud keeps no records. */
async function askForRecords(port: ReadPort, id: string): Promise<CloudAnswer> {
  // A port without `records` and a 404 both become an empty list, so neither is reported as
  // "unread". Other failures pass through to `listFrom`.
  const answer = await port.records?.(id);
  return answer && answer.status !== 404 ? answer : { status: 200, json: { collections: [] } };
}

/** A list that the read can do without: undefined after any failure. */
async function listFrom(ask: () => Promise<CloudAnswer> | undefined, field: string) {
  // `Promise.try` also catches an `ask` that throws at once, and accepts one that returns no
  // promise.
  const answer = await Promise.try(ask).catch(() => undefined);
  const list = answer?.status === 200 ? fieldsOf(answer.json)[field] : undefined;
  return Array.isArray(list) ? (list as unknown[]) : undefined;
}

/**
 * Version and link are left out unless they have the expected type, whereas title and owner always
 * get a line.
 */
function headerLines({ title, owner, version, link }: Artifact): string[] {
  const { name, hasLeft } = ownerOf(owner);
  return [
    `Title: ${oneLine(title)}`,
    `Owner: ${name || (hasLeft ? SOMEONE_WHO_LEFT : "unknown")}`,
    ...(typeof version === "number" ? [`Version: ${version}`] : []),
    ...(typeof link === "string" ? [`Link: ${oneLine(link, LINK_LIMIT)}`] : []),
  ];
}

function folderLines({ entry, fileCount }: Artifact, files: unknown[] | undefined): string[] {
  const names = files?.map((file) => oneLine(file, LISTED_NAME_LIMIT)).filter(Boolean);
  // Names that come out blank aren't counted. If the list couldn't be read, the artifact's own
  // `fileCount` stands in, and without a number the line just says "Folder."
  const count = names?.length ?? fileCount;
  const size = typeof count === "number" ? ` of ${count} file${count === 1 ? "" : "s"}` : "";
  const first = `Folder${size}. The text below is its entry page, ${oneLine(entry, LISTED_NAME_LIMIT)}.`;
  if (!names?.length) return [first];
  // With 130 names, the first 100 are listed, followed by ", and 30 more".
  const more = names.length > LISTED_FILES ? `, and ${names.length - LISTED_FILES} more` : "";
  return [first, `Files: ${names.slice(0, LISTED_FILES).join(", ")}${more}`];
}
