/*
 * Draws a slider, horizontal or vertical, with a thumb for each of its values.
 */
import * as Primitive from "@radix-ui/react-slider";
import type { ComponentProps } from "react";
import { CONTROL, cn } from "@/lib/utils";

/**
 * The label is taken out of the root's props and put on each thumb, since the thumbs are what has
 * the role of a slider and gets the focus.
 */
export function Slider({
  className,
  "aria-label": label,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  // Only the positions matter here: `[20, 80]` gives 0 and 1, so two thumbs. With neither prop set
  // there is one.
  const thumbs = [...(props.value ?? props.defaultValue ?? [0]).keys()];
  const isVertical = props.orientation === "vertical";
  const size = isVertical ? "h-40 w-4 flex-col" : "h-4 w-full";
  return (
    <Primitive.Root
      className={cn(
        "relative flex touch-none select-none items-center data-disabled:opacity-50",
        size,
        className,
      )}
      {...props}
    >
      <Primitive.Track
        className={cn("relative grow rounded-full bg-primary/15", isVertical ? "w-1.5" : "h-1.5")}
      >
        <Primitive.Range
          className={cn("absolute rounded-full bg-primary", isVertical ? "w-full" : "h-full")}
        />
      </Primitive.Track>
      {thumbs.map((position) => (
        <Primitive.Thumb
          key={position}
          aria-label={label}
          className={cn(CONTROL, "block size-4 rounded-full border-2 border-primary bg-background")}
        />
      ))}
    </Primitive.Root>
  );
}
