/*
 * A label that fades when the `peer` control before it is disabled.
 */
import * as Primitive from "@radix-ui/react-label";
import { styled } from "@/lib/utils";

export const Label = styled(Primitive.Root, "text-sm font-medium peer-disabled:opacity-50");
