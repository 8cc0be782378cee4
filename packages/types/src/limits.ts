// The sizes that a member meets as "too large", for the page and both programs.
const MIB = 1024 * 1024;

/** A file attached to a chat. */
export const MAX_ATTACHMENT_BYTES = 100 * MIB;
/** A file opened, edited or saved in the window's viewer. */
export const FILE_SESSION_MAX_FILE_BYTES = 5_000_000;
/** A file attached to a mail, and all of a draft's together. */
export const MAX_ATTACH_BYTES = 25 * MIB;
/** A move bundle. */
export const MOVE_BUNDLE_MAX_BYTES = 40 * MIB;
export const MOVE_BUNDLE_MAX_BASE64_CHARS = Math.ceil(MOVE_BUNDLE_MAX_BYTES / 3) * 4;
