// The limits that keep a page that downloads in a loop from filling the member's disk.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";

const MB = 1024 * 1024;
const DOWNLOADS_COUNTED_MS = 60 * 60 * 1000;

export const AGENT_DOWNLOAD_MAX_BYTES = 100 * MB;
export const TOO_LARGE = `it is larger than ${AGENT_DOWNLOAD_MAX_BYTES / MB} MB.`;

type Amount = { files: number; bytes: number };

/** Half of a chat's, so that a tab that has used up its quota leaves some for the other tabs. */
const TAB_DOWNLOADS: Amount = { files: Number.POSITIVE_INFINITY, bytes: 250 * MB };
const CHAT_DOWNLOADS: Amount = { files: 100, bytes: 500 * MB };

/** One download, in the lists of both its tab and its chat, so that both see it grow. */
export type Counted = Amount & { at: number };

/** The downloads of the last hour, oldest first. */
export type LastHour = { tabId: string; ofTab: Counted[]; ofChat: Counted[] };

/** Finishes a refusal, given the word for what was refused. */
export type Reason = (it: "it" | "them") => string;

/** Why that much more would exceed a quota; undefined when it wouldn't. */
export function quotaRefusal({ tabId, ofTab, ofChat }: LastHour, more: Amount): Reason | undefined {
  const forTab = untilRoom(ofTab, TAB_DOWNLOADS, more);
  if (forTab > 0) {
    return (it) =>
      `a browser tab saves at most ${TAB_DOWNLOADS.bytes / MB} MB of downloads in an hour, and tab ${tabId} has no room left for ${it}. It can download again in ${inMinutes(forTab)}, or close it with web_act close and download in another tab.`;
  }
  const forChat = untilRoom(ofChat, CHAT_DOWNLOADS, more);
  if (forChat === 0) return undefined;
  return (it) =>
    `a chat saves at most ${CHAT_DOWNLOADS.files} downloads or ${CHAT_DOWNLOADS.bytes / MB} MB in an hour, and this chat has no room left for ${it}. It can download again in ${inMinutes(forChat)}, or the member can download ${it} themselves.`;
}

/** The milliseconds until `more` fits the limit. Also drops from the list what no longer counts. */
function untilRoom(list: Counted[], limit: Amount, more: Amount): number {
  const now = steadyNow();
  while (list[0] && now - list[0].at >= DOWNLOADS_COUNTED_MS) list.shift();
  let files = list.reduce((sum, counted) => sum + counted.files, more.files);
  let bytes = list.reduce((sum, counted) => sum + counted.bytes, more.bytes);
  let wait = 0;
  for (const oldest of list) {
    if (files <= limit.files && bytes <= limit.bytes) break;
    files -= oldest.files;
    bytes -= oldest.bytes;
    wait = oldest.at + DOWNLOADS_COUNTED_MS - now;
  }
  return wait;
}

function inMinutes(ms: number): string {
  const minutes = Math.max(1, Math.ceil(ms / 60_000));
  return `${minutes} minute${minutes === 1 ? "" : "s"}`;
}
