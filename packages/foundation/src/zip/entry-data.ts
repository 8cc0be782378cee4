// The bytes of one zip entry: where they lie, and their inflation under a cap.
import { constants, inflateRawSync } from "node:zlib";
import { ZIP_LOCAL_FILE_HEADER, type ZipHeader } from "./directory.ts";

const LOCAL_HEADER_BYTES = 30;

/** What stands at an entry's local offset. Its fields may disagree with the central directory. */
export type LocalEntry = {
  flags: number;
  method: number;
  compressedSize: number;
  uncompressedSize: number;
  nameBytes: Buffer;
  dataOffset: number;
  /** A view of as many bytes as the central directory says, or fewer when the file ends sooner. */
  data: Buffer;
  /** Whether all of the data lies inside the file. */
  isWhole: boolean;
};

/** Returns undefined when no local header stands where the directory says. */
export function readLocalEntry(
  zip: Buffer,
  { localOffset, compressedSize }: Pick<ZipHeader, "localOffset" | "compressedSize">,
): LocalEntry | undefined {
  const nameOffset = localOffset + LOCAL_HEADER_BYTES;
  if (nameOffset > zip.length || zip.readUInt32LE(localOffset) !== ZIP_LOCAL_FILE_HEADER) {
    return undefined;
  }
  const nameEnd = nameOffset + zip.readUInt16LE(localOffset + 26);
  const dataOffset = nameEnd + zip.readUInt16LE(localOffset + 28);
  return {
    flags: zip.readUInt16LE(localOffset + 6),
    method: zip.readUInt16LE(localOffset + 8),
    compressedSize: zip.readUInt32LE(localOffset + 18),
    uncompressedSize: zip.readUInt32LE(localOffset + 22),
    nameBytes: zip.subarray(nameOffset, nameEnd),
    dataOffset,
    data: zip.subarray(dataOffset, dataOffset + compressedSize),
    isWhole: dataOffset + compressedSize <= zip.length,
  };
}

const MOST_GROWTH = 1032;

/**
 * Inflates raw DEFLATE data, which can grow a thousandfold, and returns undefined as soon as the
 * output passes `maxBytes` (taken as at least 1, the inflater's minimum). Damaged data throws the
 * inflater's error; with `allowUnfinished`, data that stops early gives what it holds so far.
 * With `expectedBytes` the output goes into one buffer, in place of many that are then joined.
 */
export function inflateCapped(
  data: Uint8Array,
  maxBytes: number,
  { allowUnfinished = false, expectedBytes = 0 } = {},
): Buffer | undefined {
  // A forged size must not reserve more than the data can fill.
  const bufferBytes = Math.min(expectedBytes, data.length * MOST_GROWTH) + 1;
  try {
    return inflateRawSync(data, {
      chunkSize: Math.max(constants.Z_DEFAULT_CHUNK, bufferBytes),
      maxOutputLength: Math.max(1, maxBytes),
      finishFlush: allowUnfinished ? constants.Z_SYNC_FLUSH : constants.Z_FINISH,
    });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") return undefined;
    throw error;
  }
}
