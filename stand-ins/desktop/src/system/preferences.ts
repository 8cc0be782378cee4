import type { SystemPreferences } from "electron";
import { apiEmitter } from "../api/objects.ts";
import type { Context } from "../context.ts";

/** The system's question about a microphone or camera: undecided until the app has asked once. */
export function createSystemPreferences({ faults, shown }: Context): SystemPreferences {
  const asked = new Set<string>();
  return apiEmitter<SystemPreferences>("systemPreferences", {
    getMediaAccessStatus(device) {
      if (faults.has("microphone-denied")) return "denied";
      return asked.has(device) ? "granted" : "not-determined";
    },
    async askForMediaAccess(device) {
      shown.noteCall("systemPreferences.askForMediaAccess", device);
      asked.add(device);
      return !faults.has("microphone-denied");
    },
  });
}
