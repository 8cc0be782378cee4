// What an archive can't do without the member's yes.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { shownName } from "@ombrelay/types/shown-text";
import type { MessageBoxOptions } from "electron";

export type ShowMessageBox = (options: MessageBoxOptions) => Promise<{ response: number }>;

/** More would push the buttons off the screen. */
const MAX_NAMES_SHOWN = 20;
const [CANCEL, IMPORT] = [0, 1];

type Question = { message: string; detail: string; refused: string };

/** The engine will run them. */
const PLUGINS: Question = {
  message: "This archive contains plugins. Import them?",
  detail: `Plugins are programs that ${APP_IDENTITY.displayName} runs in every project, with access to your files. Import them only if you trust whoever made this archive.`,
  refused: "Nothing was imported, because the archive's plugins were not accepted",
};

/** Skills and commands aren't a project's own, so an archive for a new project meets those in use. */
const REPLACED: Question = {
  message: "This archive replaces files that you already have. Import it?",
  detail:
    "Skills, commands and agents hold for all your projects. In place of these files you would get the archive's, and yours would be lost.",
  refused: "Nothing was imported, because the archive would have replaced files",
};

/** Each throws unless the member agrees. */
export const requirePluginConsent = (names: string[], show: ShowMessageBox) =>
  requireConsent(PLUGINS, names, show);
export const requireReplaceConsent = (names: string[], show: ShowMessageBox) =>
  requireConsent(REPLACED, names, show);

async function requireConsent(question: Question, names: string[], showMessageBox: ShowMessageBox) {
  if (names.length === 0) return;
  const lines = names.slice(0, MAX_NAMES_SHOWN).map(shownName);
  if (names.length > lines.length) lines.push(`and ${names.length - lines.length} more`);
  const { response } = await showMessageBox({
    type: "warning",
    message: question.message,
    detail: [question.detail, "", ...lines].join("\n"),
    buttons: ["Cancel", "Import"],
    defaultId: CANCEL,
    cancelId: CANCEL,
    noLink: true,
  });
  if (response !== IMPORT) throw new Error(question.refused);
}
