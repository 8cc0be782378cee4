/*
 * Builds a tooltip from Radix primitives, shown in a portal so that no parent clips it.
 */
import * as Primitive from "@radix-ui/react-tooltip";
import type { ComponentProps } from "react";
import { cn } from "@/lib/utils";

export const TooltipProvider = Primitive.Provider;
export const TooltipTrigger = Primitive.Trigger;

/** Brings its own provider, since pages often leave it out. */
export function Tooltip(props: ComponentProps<typeof Primitive.Root>) {
  // The delay of 200 ms comes from this inner provider, which hides any provider around it. A
  // `delayDuration` given to the tooltip itself still wins.
  return (
    <TooltipProvider delayDuration={200}>
      <Primitive.Root {...props} />
    </TooltipProvider>
  );
}

/**
 * The distance of 6px stands before the spread props, so a page can change it.
 */
export function TooltipContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  const bubble =
    "z-50 max-w-xs rounded-md bg-primary px-2.5 py-1.5 text-xs text-primary-foreground animate-in fade-in-0 zoom-in-95";
  return (
    <Primitive.Portal>
      <Primitive.Content sideOffset={6} className={cn(bubble, className)} {...props} />
    </Primitive.Portal>
  );
}
