// Gives an attached file the mark that a browser gives a download, so that the system's own
// protections apply when somebody opens it.
import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { messageOf } from "@ombrelay/foundation/values/errors";

/** What Gatekeeper shows as the file's source. The same for every edition of the app. */
const QUARANTINE_AGENT = "Plenvo";
const DOWNLOAD_FLAGS = "0083";

/** Zone 3 is the internet. */
export const ZONE_IDENTIFIER_TEXT = "[ZoneTransfer]\r\nZoneId=3\r\n";

export type MarkResult =
  | { marked: true }
  | { marked: false; reason: "unsupported_platform" }
  | { marked: false; reason: "failed"; message: string };

type Settings = {
  platform?: NodeJS.Platform;
  runXattr?(args: string[]): Promise<unknown>;
  writeStream?(path: string, text: string): Promise<unknown>;
};

export function quarantineValue(moment = new Date()): string {
  const seconds = Math.floor(moment.getTime() / 1000).toString(16);
  return [DOWNLOAD_FLAGS, seconds, QUARANTINE_AGENT, randomUUID().toUpperCase()].join(";");
}

/** Call it once the file is in its final place: a copy or a replacement drops the mark. Never throws. */
export async function markFromInternet(
  path: string,
  {
    platform = process.platform,
    runXattr = (args) => promisify(execFile)("/usr/bin/xattr", args),
    writeStream = writeFile,
  }: Settings = {},
): Promise<MarkResult> {
  try {
    if (platform === "darwin")
      await runXattr(["-w", "com.apple.quarantine", quarantineValue(), path]);
    else if (platform === "win32")
      await writeStream(`${path}:Zone.Identifier`, ZONE_IDENTIFIER_TEXT);
    else return { marked: false, reason: "unsupported_platform" };
    return { marked: true };
  } catch (error) {
    return { marked: false, reason: "failed", message: messageOf(error) };
  }
}
