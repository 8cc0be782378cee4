/*
 * Draws a switch whose thumb slides when Radix marks it as checked.
 */
import * as Primitive from "@radix-ui/react-switch";
import type { ComponentProps } from "react";
import { CONTROL, cn } from "@/lib/utils";

export function Switch({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  // The track is 36px wide with 2px of padding on each side, so the 16px thumb has 16px to travel,
  // which is `translate-x-4`.
  const track =
    "peer inline-flex h-5 w-9 shrink-0 items-center rounded-full bg-input p-0.5 transition-colors data-[state=checked]:bg-primary";
  return (
    <Primitive.Root className={cn(CONTROL, track, className)} {...props}>
      <Primitive.Thumb className="size-4 rounded-full bg-background shadow-sm transition-transform data-[state=checked]:translate-x-4" />
    </Primitive.Root>
  );
}
