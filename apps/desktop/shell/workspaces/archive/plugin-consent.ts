// An archive's plugins are code that the engine will run, so the member is asked first.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { shownName } from "@ombrelay/types/shown-text";
import type { MessageBoxOptions } from "electron";

export type ShowMessageBox = (options: MessageBoxOptions) => Promise<{ response: number }>;

/** More would push the buttons off the screen. */
const MAX_NAMES_SHOWN = 20;
const [CANCEL, IMPORT] = [0, 1];

/** Throws unless the member agrees. */
export async function requirePluginConsent(names: string[], showMessageBox: ShowMessageBox) {
  const lines = names.slice(0, MAX_NAMES_SHOWN).map(shownName);
  if (names.length > lines.length) lines.push(`and ${names.length - lines.length} more`);
  const { response } = await showMessageBox({
    type: "warning",
    message: "This archive contains plugins. Import them?",
    detail: [
      `Plugins are programs that ${APP_IDENTITY.displayName} runs in every project, with access to your files. Import them only if you trust whoever made this archive.`,
      "",
      ...lines,
    ].join("\n"),
    buttons: ["Cancel", "Import"],
    defaultId: CANCEL,
    cancelId: CANCEL,
    noLink: true,
  });
  if (response !== IMPORT) {
    throw new Error("Nothing was imported, because the archive's plugins were not accepted");
  }
}
