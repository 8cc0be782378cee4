import type { ReactNode } from "react";
import { createStore } from "./store.ts";

export function createDialogs() {
  const shown = createStore<{ id: number; element: ReactNode }[]>([]);
  let lastId = 0;
  return {
    shown,
    /** How many dialogs and menus are open. Native views paint above them, so must hide meanwhile. */
    covering: createStore(0),
    /** Shows a `<Dialog>`, and resolves to what it is closed with. */
    show<Result = void>(render: (close: (result?: Result) => void) => ReactNode) {
      const id = ++lastId;
      return new Promise<Result | undefined>((resolve) => {
        const element = render((result) => {
          shown.update((all) => all.filter((dialog) => dialog.id !== id));
          resolve(result);
        });
        shown.update((all) => [...all, { id, element }]);
      });
    },
  };
}
