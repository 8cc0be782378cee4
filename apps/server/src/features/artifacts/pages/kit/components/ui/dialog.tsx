/*
 * Builds a modal dialog from Radix primitives, which handle opening, focus and the Escape key. A
 * page puts a trigger and the content inside the root, and the content brings its own portal,
 * overlay and close button.
 */
import * as Primitive from "@radix-ui/react-dialog";
import { X } from "lucide-react";
import type { ComponentProps } from "react";
import { CONTROL, cn, styled } from "@/lib/utils";

export const Dialog = Primitive.Root;
export const DialogTrigger = Primitive.Trigger;
export const DialogPortal = Primitive.Portal;
export const DialogClose = Primitive.Close;
export const DialogOverlay = styled(
  Primitive.Overlay,
  "fixed inset-0 z-50 bg-black/40 animate-in fade-in-0",
);
/**
 * The padding on the right keeps a long title clear of the close button in the corner.
 */
export const DialogHeader = styled("div", "flex flex-col gap-1 pr-6");
export const DialogFooter = styled("div", "flex flex-wrap justify-end gap-2");
export const DialogTitle = styled(Primitive.Title, "text-lg font-semibold leading-tight");
export const DialogDescription = styled(Primitive.Description, "text-sm text-muted-foreground");

type Props = ComponentProps<typeof Primitive.Content> & { showCloseButton?: boolean };

/**
 * `showCloseButton` is taken out of the props, so it does not reach the DOM element. The button
 * comes after the children, and so last in the tab order.
 */
export function DialogContent({ className, children, showCloseButton = true, ...props }: Props) {
  // On a narrow screen 1rem stays free on each side, and content taller than 90% of the window
  // scrolls inside the panel.
  const panel =
    "fixed top-1/2 left-1/2 z-50 grid max-h-[90vh] w-[calc(100%-2rem)] max-w-lg -translate-1/2 gap-4 overflow-y-auto rounded-xl border bg-background p-6 shadow-xl outline-none animate-in fade-in-0 zoom-in-95";
  return (
    <DialogPortal>
      <DialogOverlay />
      <Primitive.Content className={cn(panel, className)} {...props}>
        {children}
        {showCloseButton && (
          <DialogClose
            aria-label="Close"
            className={cn(CONTROL, "absolute top-4 right-4 rounded-sm p-1 hover:bg-accent")}
          >
            <X className="size-4" />
          </DialogClose>
        )}
      </Primitive.Content>
    </DialogPortal>
  );
}
