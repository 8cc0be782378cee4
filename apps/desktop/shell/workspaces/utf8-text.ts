import { isUtf8 } from "node:buffer";

/** Of a text in another encoding, the window would show and save damaged letters. */
export function utf8TextOf(path: string, bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  throw new Error(
    `${path} isn't saved as UTF-8, so a save here would damage its letters. Save it as UTF-8 in a text editor, and open it here again.`,
  );
}
