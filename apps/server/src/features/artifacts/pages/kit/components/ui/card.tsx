import { styled } from "@/lib/utils";

export const Card = styled("div", "rounded-xl border bg-card text-card-foreground shadow-xs");
export const CardHeader = styled("div", "relative flex flex-col gap-1 p-6");
export const CardTitle = styled("h3", "text-lg font-semibold leading-tight");
export const CardDescription = styled("div", "text-sm text-muted-foreground");
export const CardAction = styled("div", "absolute top-6 right-6");
export const CardContent = styled("div", "px-6 pb-6");
export const CardFooter = styled("div", "flex items-center gap-2 px-6 pb-6");
