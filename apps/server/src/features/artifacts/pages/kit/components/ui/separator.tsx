/*
 * Draws a line one pixel thick, horizontal unless `orientation` is `vertical`, and passes that
 * prop on to Radix as well.
 */
import * as Primitive from "@radix-ui/react-separator";
import type { ComponentProps } from "react";
import { cn } from "@/lib/utils";

export function Separator({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  const line = props.orientation === "vertical" ? "w-px self-stretch" : "h-px w-full";
  return <Primitive.Root className={cn("shrink-0 bg-border", line, className)} {...props} />;
}
