/*
 * Replaces a file through `replaceMemberFile` and turns a move that Windows refuses into a 409
 * that tells the member what to do.
 */
import { replaceMemberFile } from "@ombrelay/foundation/files/member-files";
import { moveRetrying, RENAME_RETRY_CODES } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ApiError } from "../http/errors.ts";

type Options = NonNullable<Parameters<typeof replaceMemberFile>[2]> & {
  platform?: NodeJS.Platform;
};

/** `replaceMemberFile`, which explains that Windows keeps a file that another program has open. */
export const replaceFile = (
  path: string,
  data: Parameters<typeof replaceMemberFile>[1],
  { platform = process.platform, move = moveRetrying, ...options }: Options = {},
) =>
  replaceMemberFile(path, data, {
    ...options,
    // Only the move is wrapped, so an error raised while the data is read or written passes
    // unchanged, whatever its code.
    move: (from, to) =>
      move(from, to).catch((error) => {
        if (platform !== "win32" || !RENAME_RETRY_CODES.includes(errorCodeOf(error) ?? "")) {
          throw error;
        }
        const message = "The file is open in another program. Close it there and save again.";
        // The system's error stays attached as the cause.
        throw new ApiError(409, "file_locked", message, undefined, { cause: error });
      }),
  });
