import { shortened } from "@ombrelay/foundation/values/cut";
import { shownName } from "@ombrelay/types/shown-text";

const LONGEST_WORDS = 2000;

/** Soft hyphens and their like, which only say where a line may break and which way it runs. */
const LAYOUT_MARKS = /[\u00ad\u200b\u200e\u200f]/g;

/** A page's text as its reader sees it. */
export const withoutLayoutMarks = (text: string): string => text.replace(LAYOUT_MARKS, "");

/**
 * A page's own words, for a sentence to the agent. One title or error could otherwise fill the agent's
 * context.
 */
export const pageWords = (words: string): string =>
  shownName(shortened(withoutLayoutMarks(words), LONGEST_WORDS));
