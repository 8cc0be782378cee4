// Judges the file that the agent wants to attach, as its own read of that file would be judged.

import { constants, type Stats } from "node:fs";
import { open } from "node:fs/promises";
import { basename, extname } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { MAX_ATTACH_BYTES } from "@ombrelay/types/limits";
import type { PermissionRule } from "../../../core/engine-client/client.ts";
import { ruleAction } from "../../../core/engine-client/permission-rules.ts";
import { guardedPath } from "../../../opencode-plugins/folder-guards/guards.ts";
import { CONTENT_TYPES } from "./content-types.ts";

const MB = 1024 * 1024;

/** Its message is the sentence that the agent reads. */
export class AttachRefusal extends Error {}

/** The rail matches the member's yes against these, so they come only from the draft and the file. */
export type AttachInputs = {
  messageId: string;
  /** The real path, so that the member's question names the very file that is read. */
  path: string;
  name: string;
  size: number;
  contentType: string;
};

export type FileIdentity = Pick<Stats, "size" | "mtimeMs" | "ino" | "dev">;

export const identityOf = ({ size, mtimeMs, ino, dev }: Stats): FileIdentity => ({
  size,
  mtimeMs,
  ino,
  dev,
});

/** What decides which files a chat's agent may read. */
export type AttachingChat = {
  sessionID: string;
  directory: string;
  /** Those of the agent that made the call; missing when the engine didn't give them. */
  rules?: PermissionRule[];
  /** The environment that the engine's guards see. */
  env: Environment;
};

/** Throws an AttachRefusal. Nothing goes over the network. */
export async function prepareAttach(
  body: Record<string, unknown>,
  chat: AttachingChat | undefined,
) {
  const messageId = nonBlank(body.messageId);
  if (!messageId)
    throw new AttachRefusal("Name the mail draft to attach the file to, as messageId.");
  const named = nonBlank(body.path);
  if (!named) throw new AttachRefusal("Name the file to attach, as path.");
  if (!chat) {
    throw new AttachRefusal(
      "Brivane Plenvo could not find this chat's folder, so no file was attached.",
    );
  }
  const path = await guardedPath("read", named, chat, chat.env).catch((error: unknown) => {
    throw new AttachRefusal(
      messageOf(error) || "That file could not be reached, so it was not attached.",
    );
  });
  assertMayRead(chat, path);

  const stats = await statOpened(path);
  // A Mac composes letters otherwise, which many programs of the recipients show wrongly.
  const name = basename(path).normalize();
  const unfit = whyUnfit(path, name, stats);
  if (unfit) throw new AttachRefusal(unfit);
  const contentType = CONTENT_TYPES.get(extname(name).toLowerCase()) ?? "application/octet-stream";
  const inputs: AttachInputs = { messageId, path, name, size: stats.size, contentType };
  return { inputs, identity: identityOf(stats) };
}

export function assertMayRead({ rules }: AttachingChat, path: string): void {
  // Otherwise naming a message that isn't the agent's would get a caller past a denial.
  if (!rules) {
    throw new AttachRefusal(
      "Brivane Plenvo could not read the agent's permissions, so nothing was attached.",
    );
  }
  if (ruleAction(rules, "read", path) === "deny") {
    throw new AttachRefusal(`The agent may not read ${path}, so it was not attached.`);
  }
}

/** Doesn't block: opening a named pipe would wait for a writer. */
export const openForReading = (path: string) =>
  open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));

async function statOpened(path: string): Promise<Stats> {
  const file = await openForReading(path).catch(() => {
    throw new AttachRefusal(`${path} does not exist, so nothing was attached.`);
  });
  return file.stat().finally(() => file.close());
}

function whyUnfit(path: string, name: string, stats: Stats): string | undefined {
  if (!stats.isFile()) return `${path} is a folder, not a file, so nothing was attached.`;
  if (stats.size === 0) return `${path} is empty, so nothing was attached.`;
  if (stats.size > MAX_ATTACH_BYTES) {
    return `${path} is ${(stats.size / MB).toFixed(1)} MB, over the 25 MB a mail can usually carry, so nothing was attached. Offer to make the file smaller, for example by shrinking a deck's pictures or saving it as a PDF.`;
  }
  const isUsable = name.length <= 255 && ![...name].some((one) => one < " " || "\\/".includes(one));
  return isUsable
    ? undefined
    : `${name} cannot be a mail attachment's name, so nothing was attached.`;
}
