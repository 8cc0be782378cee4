// Reads the file that the member approved, and makes sure that it still is that very file.
import { type FileHandle, realpath, stat } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { guardedPath } from "../../../opencode-plugins/folder-guards/guards.ts";
import {
  type AttachInputs,
  type AttachingChat,
  AttachRefusal,
  assertMayRead,
  type FileIdentity,
  identityOf,
  openForReading,
} from "./prepare.ts";

const PIECE_BYTES = 1024 * 1024;

/** `chat` is the chat as it is now: its folders may have changed while the question was open. */
export async function readApprovedFile(
  { path, name, size }: AttachInputs,
  approved: FileIdentity,
  chat: AttachingChat | undefined,
): Promise<Blob> {
  const gone = () =>
    new AttachRefusal(`${path} is no longer in this chat's folders, so it was not attached.`);
  const changed = () =>
    new AttachRefusal(
      `${name} changed after it was approved, so it was not attached. Ask again to attach the file as it is now.`,
    );
  if (!chat) throw gone();
  if ((await guardedPath("read", path, chat, chat.env).catch(() => null)) !== path) throw gone();
  assertMayRead(chat, path);

  const file = await openForReading(path);
  try {
    const opened = await file.stat();
    const isApproved = async () => isDeepStrictEqual(identityOf(await file.stat()), approved);
    if (!opened.isFile() || opened.size !== size || !(await isApproved())) throw changed();
    // A link could have been swapped in between the guards' check and the opening.
    const isSameFile = isDeepStrictEqual(identityOf(await stat(path)), approved);
    if (!isSameFile || (await realpath(path)) !== path) throw gone();
    const bytes = await readUpTo(file, size + 1);
    if (bytes.size !== size || !(await isApproved())) throw changed();
    return bytes;
  } finally {
    await file.close();
  }
}

/** As a Blob, which the HTTP client streams at each try; it would copy a buffer whole. */
async function readUpTo(file: FileHandle, maxBytes: number): Promise<Blob> {
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  const pieces: Blob[] = [];
  for (let at = 0; at < maxBytes; ) {
    const { bytesRead } = await file.read(buffer, 0, PIECE_BYTES, at);
    if (bytesRead === 0) break;
    pieces.push(new Blob([buffer.subarray(0, bytesRead)]));
    at += bytesRead;
  }
  return new Blob(pieces);
}
