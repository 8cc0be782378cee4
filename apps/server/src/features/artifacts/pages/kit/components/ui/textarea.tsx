/*
 * A field for several lines, 80px high at least.
 */
import { CONTROL, FIELD, styled } from "@/lib/utils";

export const Textarea = styled("textarea", CONTROL, FIELD, "block min-h-20 py-2");
