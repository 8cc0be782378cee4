/*
 * Builds a menu from Radix primitives, which handle opening, arrow keys and choice. The parts
 * share the popup and item classes with the select, so both look alike.
 */
import * as Primitive from "@radix-ui/react-dropdown-menu";
import { Check, ChevronRight } from "lucide-react";
import type { ComponentProps } from "react";
import { cn, POPUP, POPUP_ITEM, styled } from "@/lib/utils";

export const DropdownMenu = Primitive.Root;
export const DropdownMenuTrigger = Primitive.Trigger;
export const DropdownMenuPortal = Primitive.Portal;
export const DropdownMenuGroup = Primitive.Group;
export const DropdownMenuRadioGroup = Primitive.RadioGroup;
export const DropdownMenuSub = Primitive.Sub;
/**
 * Brings no portal, unlike the main content below. A page that wants one wraps it in
 * `DropdownMenuPortal`.
 */
export const DropdownMenuSubContent = styled(Primitive.SubContent, POPUP);
export const DropdownMenuLabel = styled(Primitive.Label, "px-2 py-1.5 font-medium");
export const DropdownMenuSeparator = styled(Primitive.Separator, "my-1 border-t");
export const DropdownMenuShortcut = styled("span", "ml-auto pl-4 text-xs text-muted-foreground");

/**
 * Renders into a portal, so a parent that clips its overflow does not cut the menu. The offset
 * stands before the spread props, so a page can set its own.
 */
export function DropdownMenuContent({
  className,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  // Radix sets this variable to the space left in the window. A longer menu then scrolls, as
  // `POPUP` allows.
  const height = "max-h-(--radix-dropdown-menu-content-available-height)";
  return (
    <Primitive.Portal>
      <Primitive.Content sideOffset={4} className={cn(POPUP, height, className)} {...props} />
    </Primitive.Portal>
  );
}

type ItemProps = ComponentProps<typeof Primitive.Item> & {
  inset?: boolean;
  variant?: "default" | "destructive";
};

/**
 * `inset` and `variant` are taken out, so they do not reach the DOM. An inset item starts its text
 * where items with a mark do, since both use `pl-8`. Conditions that are false add no class.
 */
export function DropdownMenuItem({ className, inset, variant, ...props }: ItemProps) {
  const look = [inset && "pl-8", variant === "destructive" && "text-destructive"];
  return <Primitive.Item className={cn(POPUP_ITEM, look, className)} {...props} />;
}

/**
 * One element serves both kinds of item, as the indicator takes its state from the item around it
 * and shows only when that is chosen. It is placed against the item, in the room that `pl-8`
 * leaves.
 */
const chosenMark = (
  <Primitive.ItemIndicator className="absolute left-2">
    <Check className="size-4" />
  </Primitive.ItemIndicator>
);

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.CheckboxItem>) {
  return (
    <Primitive.CheckboxItem className={cn(POPUP_ITEM, "pl-8", className)} {...props}>
      {chosenMark}
      {children}
    </Primitive.CheckboxItem>
  );
}

export function DropdownMenuRadioItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.RadioItem>) {
  return (
    <Primitive.RadioItem className={cn(POPUP_ITEM, "pl-8", className)} {...props}>
      {chosenMark}
      {children}
    </Primitive.RadioItem>
  );
}

/**
 * The arrow needs no size of its own, because `POPUP_ITEM` sizes icons that are direct children.
 * Its automatic margin pushes it to the right edge.
 */
export function DropdownMenuSubTrigger({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.SubTrigger>) {
  return (
    <Primitive.SubTrigger className={cn(POPUP_ITEM, className)} {...props}>
      {children}
      <ChevronRight className="ml-auto" />
    </Primitive.SubTrigger>
  );
}
