/*
 * Builds a select from Radix primitives, which keep the value and handle the keyboard. The trigger
 * shows the chosen item's text, and the list opens below it in a portal.
 */
import * as Primitive from "@radix-ui/react-select";
import { Check, ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import { CONTROL, cn, FIELD, POPUP, POPUP_ITEM, styled } from "@/lib/utils";

export const Select = Primitive.Root;
export const SelectGroup = Primitive.Group;
export const SelectValue = Primitive.Value;
export const SelectLabel = styled(Primitive.Label, "px-2 py-1.5 text-xs text-muted-foreground");
export const SelectSeparator = styled(Primitive.Separator, "my-1 border-t");

export function SelectTrigger({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Trigger>) {
  // `SelectValue` renders a `span`, so a value too long for the trigger is cut with an ellipsis
  // and the arrow keeps its place.
  const layout =
    "flex h-9 items-center justify-between gap-2 data-placeholder:text-muted-foreground [&>span]:truncate";
  return (
    <Primitive.Trigger className={cn(CONTROL, FIELD, layout, className)} {...props}>
      {children}
      <ChevronDown className="size-4 shrink-0 text-muted-foreground" />
    </Primitive.Trigger>
  );
}

/**
 * Opens beside the trigger like a menu, instead of laying the chosen item over it.
 */
export function SelectContent({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  // Radix provides these two variables only for the `popper` position. They make the list at least
  // as wide as the trigger and no higher than the free space.
  const size =
    "max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width)";
  return (
    <Primitive.Portal>
      <Primitive.Content
        position="popper"
        sideOffset={4}
        className={cn(POPUP, size, className)}
        {...props}
      >
        <Primitive.Viewport>{children}</Primitive.Viewport>
      </Primitive.Content>
    </Primitive.Portal>
  );
}

/**
 * Radix repeats what is inside `ItemText` in the trigger, so the tick stays outside it. `pr-8`
 * leaves room for the tick.
 */
export function SelectItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item className={cn(POPUP_ITEM, "pr-8", className)} {...props}>
      <Primitive.ItemText>{children}</Primitive.ItemText>
      <Primitive.ItemIndicator className="absolute right-2">
        <Check className="size-4" />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  );
}
