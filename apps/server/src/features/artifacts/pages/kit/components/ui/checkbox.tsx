/*
 * Draws a checkbox on the Radix primitive, with a tick or a dash as its mark.
 */
import * as Primitive from "@radix-ui/react-checkbox";
import { Check, Minus } from "lucide-react";
import type { ComponentProps } from "react";
import { CONTROL, cn } from "@/lib/utils";

export function Checkbox({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  const box =
    "peer inline-grid size-4 shrink-0 place-items-center rounded-xs border border-primary text-primary-foreground not-data-[state=unchecked]:bg-primary";
  // The dash follows the `checked` prop. The box is filled in every state but `unchecked`, so also
  // behind the dash.
  const Mark = props.checked === "indeterminate" ? Minus : Check;
  return (
    <Primitive.Root className={cn(CONTROL, box, className)} {...props}>
      <Primitive.Indicator>
        <Mark className="size-3.5" />
      </Primitive.Indicator>
    </Primitive.Root>
  );
}
