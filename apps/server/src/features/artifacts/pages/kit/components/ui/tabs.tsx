/*
 * Builds tabs from Radix primitives, where a trigger and its content belong together by an equal
 * `value`.
 */
import * as Primitive from "@radix-ui/react-tabs";
import { CONTROL, styled } from "@/lib/utils";

export const Tabs = Primitive.Root;
export const TabsList = styled(
  Primitive.List,
  "inline-flex items-center gap-1 rounded-lg bg-muted p-1",
);
export const TabsTrigger = styled(
  Primitive.Trigger,
  CONTROL,
  "inline-flex items-center justify-center-safe gap-2 whitespace-nowrap rounded-md px-3 py-1 text-sm font-medium text-muted-foreground [&>svg]:shrink-0",
  "data-[state=active]:bg-background data-[state=active]:text-foreground data-[state=active]:shadow-xs",
);
/**
 * Has the focus ring too, since Radix lets the keyboard reach the panel itself.
 */
export const TabsContent = styled(Primitive.Content, CONTROL, "mt-3 rounded-sm");
