import type { ComponentType } from "react";
import { Boundary } from "../ui/errors.tsx";

type Props<Given> = { views: ComponentType<Given>[]; props: Given };

/** Shows what the features add to one place, side by side. */
export const Slot = <Given extends object>({ views, props }: Props<Given>) =>
  views.map((View, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
    <Boundary key={at}>
      <View {...props} />
    </Boundary>
  ));
