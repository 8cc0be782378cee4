// The pictures and the video that may go with a report, and their form on the wire.
import { randomUUID } from "node:crypto";
import { isArrayBuffer, isUint8Array } from "node:util/types";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";

export const ATTACHMENT_KINDS = {
  image: {
    types: ["image/png", "image/jpeg", "image/webp", "image/gif"],
    maxBytes: 10 * MIB,
    perReport: 5,
  },
  video: {
    types: ["video/mp4", "video/webm", "video/quicktime"],
    maxBytes: 100 * MIB,
    perReport: 1,
  },
};

export type ReportFile = { name: string; type: string; bytes: Uint8Array };

/** For each file that the page handed over: the file, or undefined when the API would refuse it. */
export function admitFiles(handed: readonly unknown[]): (ReportFile | undefined)[] {
  const kinds = Object.values(ATTACHMENT_KINDS).map((kind) => ({ ...kind, left: kind.perReport }));
  return Array.from(handed, (value) => {
    const { name, type, data } = fieldsOf(value);
    const bytes = isArrayBuffer(data) ? new Uint8Array(data) : data;
    if (typeof name !== "string" || typeof type !== "string" || !isUint8Array(bytes)) {
      return undefined;
    }
    const kind = kinds.find(({ types }) => types.includes(type));
    if (!kind || kind.left === 0 || bytes.length > kind.maxBytes) return undefined;
    kind.left -= 1;
    return { name, type, bytes };
  });
}

/** Framed by hand: `FormData` holds a large video in memory twice more. */
export function encodeFilePart({ name, type, bytes }: ReportFile) {
  const boundary = `ombrelay-${randomUUID()}`;
  // As browsers do, so that a name cannot end its header or add another.
  const filename = name.replace(/["\r\n]/g, (found) => encodeURIComponent(found));
  const head =
    `--${boundary}\r\n` +
    `Content-Disposition: form-data; name="file"; filename="${filename}"\r\n` +
    `Content-Type: ${type}\r\n\r\n`;
  return {
    contentType: `multipart/form-data; boundary=${boundary}`,
    body: Buffer.concat([Buffer.from(head), bytes, Buffer.from(`\r\n--${boundary}--\r\n`)]),
  };
}
