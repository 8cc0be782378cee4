import type { Clipboard } from "electron";
import { apiObject } from "../api/objects.ts";

/** Holds text only. `onWrite` lets the viewer carry it to the member's real clipboard. */
export function createClipboard(onWrite: (text: string) => void) {
  let text = "";
  return {
    clipboard: apiObject<Clipboard>("clipboard", {
      readText: async () => text,
      async writeText(value) {
        text = value;
        onWrite(value);
      },
    }),
    /** Takes over what the member has copied outside the app. */
    follow: (value: string) => void (text = value),
  };
}
