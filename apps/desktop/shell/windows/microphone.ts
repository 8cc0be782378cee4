// macOS asks the member before an app may use the microphone; the other systems don't.
import type { MicrophoneChannels } from "@ombrelay/types/desktop/windows";
import type { SystemPreferences } from "electron";
import type { Handlers } from "../bridge/handlers.ts";

type Needs = {
  platform: NodeJS.Platform;
  systemPreferences: Pick<SystemPreferences, "getMediaAccessStatus" | "askForMediaAccess">;
};

export function createMicrophoneChannels({
  platform,
  systemPreferences,
}: Needs): Handlers<MicrophoneChannels, unknown> {
  const isMac = platform === "darwin";
  // Systems other than macOS get a fixed word, and `systemPreferences` is not asked there.
  const status = () => (isMac ? systemPreferences.getMediaAccessStatus("microphone") : "not-mac");
  return {
    "ombrelay:system:microphoneStatus": () => ({ platform, status: status() }),
    async "ombrelay:system:askMicrophoneAccess"() {
      if (!isMac) return { platform, granted: true, status: "not-mac" };
      // Read before asking, because the member's answer changes it: "not-determined" may become
      // "denied". macOS shows its question only while the status is undetermined; after that the
      // earlier answer comes back at once.
      const before = status();
      const granted = await systemPreferences.askForMediaAccess("microphone");
      return { platform, before, after: status(), granted };
    },
  };
}
