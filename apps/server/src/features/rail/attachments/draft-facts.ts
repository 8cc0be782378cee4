// What the member needs to know of a mail draft before a file is attached to it, or it is sent.

import { dirname } from "node:path";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import type { AttachFacts, DraftSize, SendFacts } from "@ombrelay/types/capabilities";
import { MAX_ATTACH_BYTES } from "@ombrelay/types/limits";
import * as z from "zod";
import { toolTextOf } from "../../../agent/connectors/capability-calls.ts";
import type { RailAddress } from "../../../agent/connectors/rail-address.ts";
import { callRail } from "../relay/call-rail.ts";
import type { AttachInputs } from "./prepare.ts";

const attachment = z.object({
  name: z.string().optional(),
  size: z.number().default(0),
  isInline: z.boolean().optional(),
});
const draft = z.object({ attachments: z.array(attachment).default([]) });

export type DraftAttachment = z.infer<typeof attachment>;

/**
 * Asks the read tool of the connection that `capability` belongs to. Never throws: without the
 * draft the member is only told less.
 */
export async function readDraft(rail: RailAddress, capability: string, messageId: string) {
  const readTool = `${capability.slice(0, capability.lastIndexOf("."))}.read_resource`;
  const uri = `mail:///messages/${encodeURIComponent(messageId.toWellFormed())}`;
  const result = await callRail(rail, readTool, { uri }).catch(() => undefined);
  if (!result || result.isError) return undefined;
  return draft.safeParse(jsonIn(toolTextOf(result))).data?.attachments;
}

export function attachFacts(
  { name, size, path }: AttachInputs,
  attachments: DraftAttachment[] | undefined,
): AttachFacts {
  const file = { name, size, folder: dirname(path) };
  if (!attachments) return file;
  const isReplaced = (other: DraftAttachment) =>
    !other.isInline && other.name?.toLowerCase() === name.toLowerCase();
  const replaced = attachments.find(isReplaced);
  const total = sizeOf([...attachments.filter((other) => !isReplaced(other)), file]);
  const replacing = { replaces: !!replaced, ...(replaced && { replacedName: replaced.name }) };
  return { ...file, draft: { ...replacing, ...total } };
}

/** Undefined for a draft that has no attachments or couldn't be read. */
export function sendFacts(all: DraftAttachment[] = []): SendFacts | undefined {
  const attachments = all.map(({ name = "", size }) => ({ name, size }));
  return attachments.length > 0 ? { attachments, ...sizeOf(attachments) } : undefined;
}

function sizeOf(files: { size: number }[]): DraftSize {
  const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
  return { totalBytes, tooBig: totalBytes > MAX_ATTACH_BYTES };
}
