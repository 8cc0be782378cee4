/*
 * Draws a small pill-shaped label, as a `span` or as an element that the page supplies.
 */
import { Slot } from "@radix-ui/react-slot";
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { cn } from "@/lib/utils";

/**
 * Exported, so that other elements can take the same look without being a badge.
 */
export const badgeVariants = cva(
  "inline-flex w-fit items-center gap-1 whitespace-nowrap rounded-full border border-transparent px-2.5 py-0.5 text-xs font-medium [&>svg]:size-3 [&>svg]:shrink-0",
  {
    variants: {
      variant: {
        default: "bg-primary text-primary-foreground",
        secondary: "bg-secondary text-secondary-foreground",
        destructive: "bg-destructive text-white",
        outline: "border-border text-foreground",
      },
    },
    defaultVariants: { variant: "default" },
  },
);

type Props = ComponentProps<"span"> & VariantProps<typeof badgeVariants> & { asChild?: boolean };

export function Badge({ className, variant, asChild, ...props }: Props) {
  // `Slot` renders no element of its own. It hands the classes and props to its single child, so a
  // link inside stays a plain `<a>`.
  const Element = asChild ? Slot : "span";
  return <Element className={cn(badgeVariants({ variant }), className)} {...props} />;
}
