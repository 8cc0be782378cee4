import { TITLE_MAX_CHARS } from "@ombrelay/types/artifacts";

/** The refusal of a title that the cloud wouldn't take, if it is one. */
export function titleTooLong({ length }: string): string | undefined {
  if (length <= TITLE_MAX_CHARS) return undefined;
  return `The title is ${length} characters, and a title can be at most ${TITLE_MAX_CHARS}. Give a shorter one, or none to use the page's own.`;
}
