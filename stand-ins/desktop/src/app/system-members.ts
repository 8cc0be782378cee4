// The members of `app` that ask something of the operating system. They are recorded.
import { stat } from "node:fs/promises";
import type { App, Dock } from "electron";
import { raise } from "../api/events.ts";
import { apiObject } from "../api/objects.ts";
import type { Context } from "../context.ts";
import { plainIcon } from "../system/native-image.ts";

const ICON_SIZES = { small: 16, normal: 32, large: 48 };

export function systemMembers({ app, shown }: Context) {
  const linkSchemes = new Set<string>();
  const dock = apiObject<Dock>("app.dock", { setIcon: () => shown.noteCall("app.dock.setIcon") });
  return {
    dock: process.platform === "darwin" ? dock : undefined,
    setAppUserModelId(id) {
      if (app.isReady()) throw new Error("The app's id must be set before the app is ready.");
      shown.noteCall("app.setAppUserModelId", id);
    },
    setAsDefaultProtocolClient(scheme) {
      shown.noteCall("app.setAsDefaultProtocolClient", scheme);
      linkSchemes.add(scheme);
      return true;
    },
    isDefaultProtocolClient: (scheme) => linkSchemes.has(scheme),
    focus: (options) => shown.noteCall("app.focus", options),
    // The stand-in has nothing that could be moved, so it never invites the offer.
    isInApplicationsFolder: () => true,
    async getFileIcon(path, options) {
      await stat(path);
      return plainIcon(ICON_SIZES[options?.size ?? "normal"]);
    },
  } satisfies Partial<App>;
}

/** Hands the app one of its links as the system would: an event on macOS, else a second start. */
export function openLink({ app }: Pick<Context, "app">, url: string): void {
  if (process.platform === "darwin") raise(app, "open-url", {}, url);
  else raise(app, "second-instance", {}, [process.execPath, url], process.cwd());
}
