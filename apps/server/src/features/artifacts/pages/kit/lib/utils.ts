import { type ClassValue, clsx } from "clsx";
import { type ComponentProps, createElement, type ElementType } from "react";
import { twMerge } from "tailwind-merge";

/** Joins class names. Of two that set the same property, the later one stays. */
export const cn = (...classes: ClassValue[]) => twMerge(clsx(classes));

/** An element or component with default classes, which a page's own `className` overrides. */
export function styled<Base extends ElementType>(base: Base, ...classes: string[]) {
  return (props: ComponentProps<Base>) =>
    createElement(base, { ...props, className: cn(classes, props.className) });
}

/** What every control has: a ring for the keyboard's focus, and a look for being disabled. */
export const CONTROL =
  "outline-none focus-visible:ring-2 focus-visible:ring-ring focus-visible:ring-offset-1 disabled:cursor-not-allowed disabled:opacity-50 aria-invalid:border-destructive";

export const FIELD =
  "w-full rounded-md border border-input bg-transparent px-3 text-sm placeholder:text-muted-foreground";

export const POPUP =
  "z-50 min-w-32 overflow-y-auto rounded-lg border bg-popover p-1 text-sm text-popover-foreground shadow-lg animate-in fade-in-0 zoom-in-95";

export const POPUP_ITEM =
  "relative flex cursor-default select-none items-center gap-2 rounded-sm px-2 py-1.5 outline-none data-highlighted:bg-accent data-highlighted:text-accent-foreground data-disabled:opacity-50 [&>svg]:size-4";
