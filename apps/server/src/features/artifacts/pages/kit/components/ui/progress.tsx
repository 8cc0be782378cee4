/*
 * Draws a progress bar whose filled part is a share of `max`.
 */
import * as Primitive from "@radix-ui/react-progress";
import type { ComponentProps } from "react";
import { cn } from "@/lib/utils";

export function Progress({
  className,
  value,
  max = 100,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  // Keeps the bar between empty and full: 130 of 100 counts as 100, and 30 of 40 gives 75%. A
  // missing value stays null for Radix, which means unknown progress, with an empty bar.
  const done = Math.min(Math.max(value || 0, 0), max);
  return (
    <Primitive.Root
      value={value == null ? null : done}
      max={max}
      className={cn("h-2 w-full overflow-hidden rounded-full bg-primary/15", className)}
      {...props}
    >
      <Primitive.Indicator
        className="h-full bg-primary transition-[width]"
        style={{ width: `${(100 * done) / max}%` }}
      />
    </Primitive.Root>
  );
}
