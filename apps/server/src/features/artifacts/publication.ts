// The steps that the publish of a page and the publish of a folder share.
import { setTimeout as wait } from "node:timers/promises";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { findProjectOfFolder } from "@ombrelay/foundation/workspaces/ids";
import type { PublishedVersion } from "@ombrelay/types/artifacts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import type { ArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import {
  findPublished,
  type PublishedPlace,
  publishedFieldsByPath,
  READ_RECORDS,
  rememberPublished,
  warnOnFailure,
} from "../../core/state/published-artifacts.ts";
import {
  listArtifacts,
  recordArtifact,
  recordMemberPublish,
} from "../../core/state/workspace-artifacts.ts";
import { type Caller, requireStillWanted } from "./caller.ts";
import { askCloud, publishedFrom } from "./cloud-answers.ts";
import { pageTitle } from "./page-title.ts";
import type { PlaceKind, RealPlace } from "./places.ts";
import { formerPageNotes } from "./still-online.ts";

/** A publish that the offer and the policy have let through. */
export type Publication = {
  config: ServerConfig;
  port: ArtifactsPort;
  /** The one that was chosen when it began, which the page is meant for; empty for none. */
  organisation: string;
  /** The absolute path that the request named. */
  path: string;
  /** Throws unless the member agreed to what was read: a page's bytes, or a folder's manifest. */
  requireApproved(content: Buffer): void;
  /** Empty when the page's own title is to be used. */
  title: string;
  /** The chat and the turn of the agent's tool call; empty for the member's own publish. */
  sessionId: string;
  turnId: string;
  caller: Caller;
  /** A page moved from another assistant, for which the cloud has an allowance of its own. */
  move: boolean;
};

/**
 * Where the publish is recorded. A file that was published under another path stays the same artifact.
 * `spelled` is the path that a first publish makes the cloud's key of.
 */
export async function placeOfRecord(
  { config, organisation }: Publication,
  { root, path, canonical }: RealPlace,
  spelled = canonical,
): Promise<PublishedPlace> {
  const key = { organisation, workspace: root, relativePath: canonical };
  const found = await warnOnFailure(READ_RECORDS, () => findPublished(config, key, path, spelled));
  return found?.place ?? { ...key, keyPath: spelled };
}

/** A network that has just changed, as after a sleep, is soon there again. */
const RECONNECT_MS = 1000;

/** Not when the time limit has passed: a second upload would hardly be faster. */
const isCutOff = (error: unknown) =>
  errorCodeOf(error) === "vantor_unavailable" &&
  fieldsOf(fieldsOf(error)["cause"])["name"] !== "TimeoutError";

/** Sends the page or folder. Returns what it became, and what the cloud says of its records. */
export async function upload(
  { port, organisation, move, caller }: Publication,
  body: Parameters<ArtifactsPort["publish"]>[0],
) {
  requireStillWanted(caller, "publish_failed");
  const send = () => port.publish(body, { move, organisation });
  const answer = await askCloud(() =>
    send().catch(async (error: unknown) => {
      if (!isCutOff(error)) throw error;
      // The page may be live already. Sent again, it is a new version of the same artifact, and the
      // response says where that is.
      await wait(RECONNECT_MS, undefined, caller.byMember ? {} : { signal: caller.signal });
      return await send();
    }),
  );
  return {
    published: publishedFrom(answer, "files" in body),
    ...dataRulesIn(answer.json),
  };
}

function dataRulesIn(json: unknown) {
  const { dataRules, pageData } = fieldsOf(json);
  const collections = (Array.isArray(dataRules) ? dataRules : [])
    .map(fieldsOf)
    .filter(({ collection }) => typeof collection === "string");
  const rules = collections
    .filter(({ rule }) => typeof rule === "string")
    .map(
      ({ collection, rule, one }) => `${collection} ${rule}${one === true ? " (one each)" : ""}`,
    );
  const seeds = collections
    .filter(({ seeded }) => typeof seeded === "number" && seeded > 0)
    .map(({ collection, seeded }) => `${seeded} record${seeded === 1 ? "" : "s"} in ${collection}`);
  const dataNotes = [
    rules.length > 0 && `Data rules: ${rules.join(", ")}.`,
    seeds.length > 0 && `Seeded ${seeds.join(", ")}.`,
    pageData === "off" && "Page data is off in this organization: no records were seeded.",
    pageData === "off" &&
      "If people are to enter something on the page, it isn't kept: tell the member, whose administrators decide this.",
  ].filter((line) => line !== false);
  const ruled = collections.map(({ collection }) => collection);
  return { dataNotes, ruled: pageData === "off" ? undefined : ruled };
}

/** The `notes` field of a result, which is left out when there are none. */
export const notesField = (notes: string[]) => (notes.length > 0 ? { notes } : {});

type Published = {
  recordPlace: PublishedPlace;
  version: PublishedVersion;
  title: string;
  /** What the badge compares with later. */
  source: Buffer;
  kind: PlaceKind;
  html: string;
};

/** The JSON in which the page states the rules of its records, and records to begin with. */
const dataBlockOf = (html: string): string =>
  /\bid\s*=\s*["']?brivane-data\b[^>]*>(.*?)<\/script/is.exec(html)?.[1] ?? "";

/** What members enter in private on a page would otherwise be open to everyone, and nobody told. */
export function rulesLeftOutNote(
  { path, html }: { path: string; html: string },
  { entry, ruled }: { entry: string; ruled?: readonly unknown[] },
): string[] {
  // Where pages keep no records, no rule is missed.
  if (!ruled) return [];
  const stated = Object.keys(fieldsOf(jsonIn(dataBlockOf(html))));
  const leftOut = stated.filter((collection) => !ruled.includes(collection));
  if (leftOut.length === 0) return [];
  return [
    `The rules that ${path} states for ${leftOut.join(", ")} don't hold, so everyone can read and change what people enter there. Only the entry page's data block counts: move them into that of ${entry}, and publish again.`,
  ];
}

/** Keeps the publish for the badge and the Artifacts list. Returns what the agent has to tell of it. */
export async function recordPublish(
  publication: Publication,
  place: RealPlace,
  { recordPlace, version, title, source, ...page }: Published,
): Promise<string[]> {
  const notes = await withdrawnBefore(publication, place, version);
  if (version.version === 1) {
    const former = () => formerPageNotes(publication.config, place, title);
    notes.push(...((await warnOnFailure(READ_RECORDS, former)) ?? []));
  } else if (dataBlockOf(page.html).includes('"seed"')) {
    notes.push(
      "The page's `seed` only fills a collection that is new. If you changed one that was published before, nobody sees that, and a record that you took out is still shown: tell the member to add or remove the record on the page, or let the page do so when its owner opens it.",
    );
  }
  // A granted folder that is published whole has no path of its own to be recorded under.
  if (!place.canonical) return notes;
  const isKept = await rememberPublished(publication.config, recordPlace, version, source);
  await recordAsPresented(publication, place, page);
  if (isKept) return notes;
  return [
    ...notes,
    "It is published, but the app could not record that, so it does not show this version. The disk may be full: free some space, then publish again.",
  ];
}

/** A scheduled task may publish a page that the member has taken back since, and nobody would notice. */
async function withdrawnBefore(
  { config, caller }: Publication,
  { root, canonical }: RealPlace,
  { id }: PublishedVersion,
): Promise<string[]> {
  if (caller.byMember) return [];
  const before = (await publishedFieldsByPath(config, root)).get(canonical)?.fields;
  // One that was withdrawn elsewhere, such as in the console, is still recorded as published.
  if (!before || (before.published && before.artifactId === id)) return [];
  return [
    "It had been withdrawn before, and is online again now, at a new link: the former one stays closed, and what people had saved there is gone. Say so when you answer, in case the member doesn't want that.",
  ];
}

/** The project whose Artifacts list the folder's files are in. A project's other folder has no list. */
const listingProject = ({ config }: Publication, folder: string) =>
  findProjectOfFolder(config.workspaces.filter(isProject), folder);

/** What the Artifacts list calls the file, if it is there. */
export const listedTitle = (publication: Publication, { root, canonical }: RealPlace) =>
  warnOnFailure("read a published artifact's title", async () => {
    const project = await listingProject(publication, root);
    const rows = project ? await listArtifacts(publication.config, project.id) : [];
    return rows.find(({ path }) => path === canonical)?.title;
  });

/** Adds the page to its project's Artifacts list. */
const recordAsPresented = (
  publication: Publication,
  { root, canonical }: RealPlace,
  { kind, html }: Pick<Published, "kind" | "html">,
) =>
  warnOnFailure("record a published artifact as presented", async () => {
    const { config, title, sessionId, turnId, caller } = publication;
    const row = { path: canonical, title: title || null, pageTitle: pageTitle(html), kind };
    const project = await listingProject(publication, root);
    if (!project) return;
    if (caller.byMember) return await recordMemberPublish(config, project.id, row);
    return await recordArtifact(config, project.id, { ...row, sessionId, turnId });
  });
