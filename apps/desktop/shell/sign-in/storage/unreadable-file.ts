import { errorCodeOf } from "@ombrelay/foundation/values/errors";

/**
 * Whether a file can't be read for good, such as one that belongs to root after a start as root. On
 * Windows "EACCES" is temporary: it is a cloud placeholder whose sync app is not running.
 */
export function staysUnreadable(error: unknown, platform: NodeJS.Platform): boolean {
  const code = errorCodeOf(error) ?? "";
  return (
    ["EISDIR", "ENOTDIR", "EACCES"].includes(code) && !(code === "EACCES" && platform === "win32")
  );
}
