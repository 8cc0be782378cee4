import { shortened } from "@ombrelay/foundation/values/cut";
import { shownName } from "@ombrelay/types/shown-text";

const LONGEST_WORDS = 2000;

/**
 * A page's own words, for a sentence to the agent. One title or error could otherwise fill the agent's
 * context.
 */
export const pageWords = (words: string): string => shownName(shortened(words, LONGEST_WORDS));
