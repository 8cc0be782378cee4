/*
 * Styles the plain table elements, without any state of its own.
 */
import type { ComponentProps } from "react";
import { cn, styled } from "@/lib/utils";

/**
 * A table wider than its place scrolls inside the wrapper instead of widening the page.
 * `className` and the other props go to the table and not to the wrapper.
 */
export function Table({ className, ...props }: ComponentProps<"table">) {
  return (
    <div className="w-full overflow-x-auto">
      <table className={cn("w-full text-sm", className)} {...props} />
    </div>
  );
}

export const TableHeader = styled("thead", "border-b");
export const TableBody = styled("tbody", "divide-y");
export const TableFooter = styled("tfoot", "border-t bg-muted/60 font-medium");
/**
 * The page sets `data-state` itself to mark a row.
 */
export const TableRow = styled("tr", "hover:bg-muted/60 data-[state=selected]:bg-muted");
export const TableHead = styled("th", "px-3 py-2.5 text-left font-medium text-muted-foreground");
export const TableCell = styled("td", "px-3 py-2.5");
export const TableCaption = styled("caption", "caption-bottom pt-3 text-muted-foreground");
