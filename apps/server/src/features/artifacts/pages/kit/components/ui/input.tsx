/*
 * A text field that also styles the button of a file input.
 */
import { CONTROL, FIELD, styled } from "@/lib/utils";

export const Input = styled(
  "input",
  CONTROL,
  FIELD,
  "block h-9 min-w-0 file:h-full file:pr-3 file:font-medium",
);
