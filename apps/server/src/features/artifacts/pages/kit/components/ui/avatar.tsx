/*
 * Shows a round picture, with a fallback that Radix displays for as long as the image has not
 * loaded.
 */
import * as Primitive from "@radix-ui/react-avatar";
import { styled } from "@/lib/utils";

export const Avatar = styled(
  Primitive.Root,
  "inline-flex size-10 shrink-0 overflow-hidden rounded-full",
);
export const AvatarImage = styled(Primitive.Image, "size-full object-cover");
export const AvatarFallback = styled(
  Primitive.Fallback,
  "grid size-full place-items-center bg-muted text-sm",
);
