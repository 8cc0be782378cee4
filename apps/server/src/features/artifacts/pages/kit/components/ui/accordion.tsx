/*
 * Builds an accordion from Radix primitives, which keep the open state and handle the keyboard,
 * while the classes here add the look.
 */
import * as Primitive from "@radix-ui/react-accordion";
import { ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import { CONTROL, cn, styled } from "@/lib/utils";

export const Accordion = Primitive.Root;
export const AccordionItem = styled(Primitive.Item, "border-b last:border-b-0");
export const AccordionContent = styled(Primitive.Content, "pb-4 text-sm animate-in fade-in-0");

/**
 * Wraps the button in the header that Radix expects. `group` in its classes matters: Radix puts
 * `data-state` on the button, and the arrow reads it from there to turn.
 */
export function AccordionTrigger({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Trigger>) {
  const layout =
    "group flex w-full items-center justify-between gap-4 rounded-sm py-4 text-left text-sm font-medium hover:underline";
  return (
    <Primitive.Header>
      <Primitive.Trigger className={cn(CONTROL, layout, className)} {...props}>
        {children}
        <ChevronDown className="size-4 shrink-0 text-muted-foreground transition-transform group-data-[state=open]:rotate-180" />
      </Primitive.Trigger>
    </Primitive.Header>
  );
}
