/*
 * Draws a button from a variant and a size, or lends that look to the page's own element.
 */
import { Slot } from "@radix-ui/react-slot";
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { CONTROL, cn } from "@/lib/utils";

/**
 * The icon's size sits in `:where`, which has no specificity, so a size class on the icon itself
 * wins. Without `variant` or `size`, the defaults at the end apply.
 */
export const buttonVariants = cva(
  [
    CONTROL,
    "inline-flex cursor-pointer items-center justify-center-safe gap-2 whitespace-nowrap rounded-md text-sm font-medium transition-colors [:where(&>svg)]:size-4 [&>svg]:shrink-0",
  ],
  {
    variants: {
      variant: {
        default: "bg-primary text-primary-foreground hover:bg-primary/85",
        secondary: "bg-secondary text-secondary-foreground hover:bg-border",
        destructive: "bg-destructive text-white hover:bg-destructive/85",
        outline: "border border-input bg-background hover:bg-accent",
        ghost: "hover:bg-accent",
        link: "text-primary hover:underline",
      },
      size: { default: "h-9 px-4", sm: "h-8 px-3", lg: "h-11 px-6", icon: "size-9" },
    },
    defaultVariants: { variant: "default", size: "default" },
  },
);

type Props = ComponentProps<"button"> & VariantProps<typeof buttonVariants> & { asChild?: boolean };

export function Button({ className, variant, size, asChild, ...props }: Props) {
  // With `asChild` the single child, such as a link, receives the classes and handlers, which
  // avoids a link nested in a button.
  const Element = asChild ? Slot : "button";
  return <Element className={cn(buttonVariants({ variant, size }), className)} {...props} />;
}
