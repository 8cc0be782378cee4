// The rail's two calls for a skill's files. Nothing that it sends is used unverified.
import { setTimeout as wait } from "node:timers/promises";
import { BodyTooLargeError, readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import { LONGEST_TIMER_MS } from "@ombrelay/foundation/async/timers";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import * as z from "zod";
import {
  isSafeSkillPath,
  type ListedFile,
  listingSchema,
  type OrgSkillListing,
  skillFolderDigest,
} from "./listing.ts";

/**
 * A listing's size isn't known beforehand, so a fixed cap bounds what is read into memory. A file
 * is bounded by its listed size instead.
 */
const MAX_LISTING_BYTES = 8 * 1024 * 1024;

export type Rail = {
  url: string;
  headers: Record<string, string>;
  fetch(address: string, options: RequestInit): Promise<Response>;
};

export type SkillOnRail = { rail: Rail; capability: string; digest: string };

/** The listing of exactly the version whose instructions the agent has read. */
export async function fetchListing(
  { rail, capability, digest }: SkillOnRail,
  signal: AbortSignal,
): Promise<OrgSkillListing> {
  const response = await railGet(rail, "/skill-files", { capability }, signal);
  const body = await readBodyWithin(response, { maxBytes: MAX_LISTING_BYTES, signal });
  const { data: listing, error } = listingSchema.safeParse(JSON.parse(body.toString()));
  if (error) throw new Error(z.prettifyError(error));
  // The listing's own `digest` field could name the right version above a different file list, so
  // the digest is also computed from the listed paths and hashes. Sizes aren't part of it: a wrong
  // one shows only when the file is fetched.
  if (listing.digest !== digest || skillFolderDigest(listing.files) !== digest) {
    throw new Error("the rail's folder is not the one the skill's answer named");
  }
  // Must come before anything is written, since `fill` joins these paths to its folder as they
  // stand.
  const unsafe = listing.files.find(({ path }) => !isSafeSkillPath(path));
  if (unsafe) throw new Error(`${JSON.stringify(unsafe.path)} would leave the skill's folder`);
  return listing;
}

export async function fetchListedFile(
  { rail, capability }: SkillOnRail,
  { path, size, sha256 }: ListedFile,
  signal: AbortSignal,
): Promise<Buffer> {
  const response = await railGet(rail, "/skill-files/bytes", { capability, path }, signal);
  // A body longer than listed becomes undefined and fails below, like a short or altered one.
  // Other errors, such as an abort, pass through.
  const bytes = await readBodyWithin(response, { maxBytes: size, signal }).catch((error) => {
    if (!(error instanceof BodyTooLargeError)) throw error;
  });
  if (bytes?.length === size && digestOf(bytes) === sha256) {
    return bytes;
  }
  throw new Error(`${path} is not the file the rail listed`);
}

/** Waits as long as a busy rail asks, and longer from time to time, until the signal ends it. */
async function railGet(
  { url, headers, fetch }: Rail,
  path: string,
  query: Record<string, string>,
  signal: AbortSignal,
): Promise<Response> {
  const address = `${url.replace(/\/$/, "")}${path}?${new URLSearchParams(query)}`;
  for (let leastMs = 0; ; leastMs += 250) {
    // The headers carry the member's token, which must not follow a redirect.
    const response = await fetch(address, { headers, signal, redirect: "manual" });
    if (response.ok) return response;
    await response.body?.cancel();
    // Only plain seconds count. A 429 whose `retry-after` is a date ends in the error, like one
    // without the header.
    const seconds = /^\d+(?:\.\d+)?$/.exec(response.headers.get("retry-after") ?? "")?.[0];
    if (response.status !== 429 || seconds === undefined) {
      throw new Error(`the rail answered ${response.status} for ${path}`);
    }
    // With `retry-after: 0` the waits are 0, 250, 500 ms and so on; with 1 they stay at 1000 ms
    // until the sixth, which is 1250.
    const ms = Math.max(Number(seconds) * 1000, leastMs);
    // Node fires a timer beyond its longest delay almost at once, which would turn a long wait
    // into a rush of requests.
    await wait(Math.min(ms, LONGEST_TIMER_MS), undefined, { signal });
  }
}
