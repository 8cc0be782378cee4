// What a record may say of a thrown value: its type and where it came from, never its message.

export const isErrorType = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z_$][\w$.]{0,63}$/.test(value);

export function errorType(thrown: unknown): string {
  if (!(thrown instanceof Error)) return "NonError";
  return isErrorType(thrown.name) ? thrown.name : "Error";
}

const MAX_FRAMES = 40;
const MAX_FRAME_LENGTH = 300;

/** The type and the stack's frames, with folders and people's names as "~". */
export function safeStack(thrown: unknown, folders: readonly string[]): string {
  const frames = framesOf(thrown).slice(0, MAX_FRAMES);
  return [errorType(thrown), ...frames.map((frame) => scrubFrame(frame, folders))].join("\n");
}

/** How the runtime itself writes a frame that has a place in a file. */
const PLACED_FRAME = /^ {4}at .*:\d+:\d+\)?$/;

/** A message may have lines that look like frames, so it is cut off by its length. */
function framesOf(thrown: unknown): string[] {
  if (!(thrown instanceof Error) || typeof thrown.stack !== "string") return [];
  const { stack, message } = thrown;
  const at = `${stack}\n`.indexOf(`${message}\n`);
  // After a change of the message the stack still holds the first one, whose length is unknown.
  if (at < 0) return stack.split("\n").filter((line) => PLACED_FRAME.test(line));
  const below = stack.slice(at + message.length);
  return below.split("\n").filter((line) => /^\s+at /.test(line));
}

function scrubFrame(frame: string, folders: readonly string[]): string {
  return folders
    .filter((folder) => folder.length > 1)
    .flatMap((folder) => [folder, asInAddress(folder)])
    .reduce((text, folder) => text.replaceAll(folder, "~"), frame)
    .replace(/\/(?:Users|home)\/(?:[^/:)]+(?=\/)|[^/\s)]+)/g, "~")
    .replace(/[A-Za-z]:\\Users\\(?:[^\\:)]+(?=\\)|[^\\\s)]+)/gi, "~")
    .slice(0, MAX_FRAME_LENGTH);
}

/** A module's frame names its file by a URL, in which "Jane Doe" is "Jane%20Doe". */
const asInAddress = (folder: string) => encodeURI(folder.replaceAll("\\", "/"));
