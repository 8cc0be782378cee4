// Cuts texts to the API's limits, which count UTF-16 code units. No cut splits a surrogate pair.
import { cutAt, splitsPair } from "@ombrelay/foundation/values/cut";

export const CUT_MARK = "\n[cut to fit]";

/** At most `limit` characters, the mark included: the start and the end of the text. */
export function cutMiddle(text: string, limit: number) {
  if (text.length <= limit) return text;
  const mark = `${CUT_MARK}\n`;
  const kept = Math.max(limit - mark.length, 0);
  const start = cutAt(text, Math.ceil(kept / 2));
  const endAt = text.length - (kept - start.length);
  return start + mark + text.slice(splitsPair(text, endAt) ? endAt + 1 : endAt);
}

/** The greatest length below `tooLong` that fits, or 0. */
export function longestCut(tooLong: number, fits: (length: number) => boolean) {
  let [low, high] = [0, tooLong];
  while (high - low > 1) {
    const middle = Math.floor((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle;
  }
  return low;
}
