// How handlers read what a page sent. Records are read with `fieldsOf` of the foundation.
import { pathTextOf } from "@ombrelay/foundation/values/texts";

/** A text argument as it was sent; an absent one is empty. */
export const rawText = (value: unknown): string => String(value ?? "");

/** A text argument without the blanks around it; an absent one is empty. */
export const trimmedText = (value: unknown): string => rawText(value).trim();

/** A path as it was sent, which may end in a blank; an absent one is empty. */
export const pathText = (value: unknown): string => pathTextOf(value) ?? "";
