import { isUtf8 } from "node:buffer";

/**
 * What the member wrote, also in an older encoding. Taken for UTF-8, its letters would be lost with the
 * next save, which writes UTF-8.
 */
export async function ownText(bytes: Buffer): Promise<string> {
  if (isUtf8(bytes)) return bytes.toString();
  // Only now, since the server's start would wait for the detector of encodings.
  const { textInUtf8 } = await import("../attachment-extractors/text-in-utf8.ts");
  return (textInUtf8(bytes) ?? bytes).toString();
}
