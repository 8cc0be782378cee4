import { randomBytes } from "node:crypto";

/**
 * Marks somebody else's words for the model: `opening` says whose they are. The end line holds a
 * number made for this one text, which its author can't know.
 */
export function fenced(opening: string, text: string): string {
  const endLine = `END ${randomBytes(4).toString("hex")}`;
  return [`${opening} It ends at the line "${endLine}".`, "", text, endLine].join("\n");
}
