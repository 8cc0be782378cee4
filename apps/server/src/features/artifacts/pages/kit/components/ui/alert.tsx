/*
 * Draws a message box with an optional icon, title and text, whose colours follow a variant.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { cn, styled } from "@/lib/utils";

/**
 * An icon counts only as a direct child. It starts 16px from the left and is 16px wide, so the
 * padding of 44px leaves 12px before the text.
 */
const alertVariants = cva(
  "relative w-full rounded-lg border bg-card p-4 text-sm has-[>svg]:pl-11 [&>svg]:absolute [&>svg]:top-4.5 [&>svg]:left-4 [&>svg]:size-4",
  {
    variants: {
      variant: {
        default: "text-card-foreground",
        destructive: "border-destructive/40 text-destructive",
      },
    },
    defaultVariants: { variant: "default" },
  },
);

type Props = ComponentProps<"div"> & VariantProps<typeof alertVariants>;

export function Alert({ className, variant, ...props }: Props) {
  return <div role="alert" className={cn(alertVariants({ variant }), className)} {...props} />;
}

export const AlertTitle = styled("div", "mb-0.5 font-medium");
export const AlertDescription = styled("div", "opacity-80");
