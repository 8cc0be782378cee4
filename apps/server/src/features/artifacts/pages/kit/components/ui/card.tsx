import { styled } from "@/lib/utils";

/** Without a header above it. A page's own padding comes first. */
const AT_TOP = "[:where(&:first-child)]:pt-6";

export const Card = styled(
  "div",
  "rounded-xl border bg-card text-card-foreground shadow-xs",
  // A chart as high as its card leaves room for the header.
  "flex-col has-[.recharts-wrapper]:flex",
);
export const CardHeader = styled(
  "div",
  "flex flex-col gap-1 p-6 has-[>.card-action]:grid has-[>.card-action]:grid-cols-[1fr_auto]",
);
export const CardTitle = styled("h3", "text-lg font-semibold leading-tight");
export const CardDescription = styled("div", "text-sm text-muted-foreground");
export const CardAction = styled("div", "card-action col-start-2 row-span-2 row-start-1 ml-2");
export const CardContent = styled(
  "div",
  "px-6 pb-6",
  // For a chart of a fixed width. One that fits shows its tooltip whole.
  "has-[>.recharts-wrapper]:overflow-x-auto",
  AT_TOP,
);
export const CardFooter = styled("div", "flex items-center gap-2 px-6 pb-6", AT_TOP);
