// The system's open and save dialogs, each modal to the window that asked for it.
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { PickedFile, PickerCommands } from "@ombrelay/types/desktop/pickers";
import type {
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from "electron";
import { rawText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import type { SurfaceProbes } from "./surface-probes.ts";

/**
 * The commands never look into the event; they hand it to the dialog functions, which can find the
 * window by it.
 */
type Needs<Event> = {
  showOpenDialog(event: Event, options: OpenDialogOptions): Promise<OpenDialogReturnValue>;
  showSaveDialog(event: Event, options: SaveDialogOptions): Promise<SaveDialogReturnValue>;
  probes?: SurfaceProbes;
};

/** What the page sent; the runtime itself refuses a field of the wrong type. */
type Asked = Pick<OpenDialogOptions, "title" | "defaultPath" | "filters"> & {
  /**
   * Left unknown because only the exact value true asks for several paths.
   */
  multiple?: unknown;
  maxBytes?: unknown;
};

export function createPickerCommands<Event>({
  showOpenDialog,
  showSaveDialog,
  probes,
}: Needs<Event>): Handlers<PickerCommands, Event> {
  async function pick(event: Event, options: OpenDialogOptions, multiple: unknown) {
    // A copy, so that adding to it leaves the caller's options as they were.
    const properties = [...(options.properties ?? [])];
    if (multiple === true) properties.push("multiSelections");
    const { canceled, filePaths } = await showOpenDialog(event, { ...options, properties });
    return canceled ? null : filePaths;
  }

  return {
    async pickDirectory(event, options) {
      const { title, defaultPath, multiple }: Asked = fieldsOf(options);
      // Taken before any dialog. A cancelled answer ends here, and with nothing queued the dialog
      // below is shown.
      const queued = probes?.takeFolders();
      if (queued === "cancelled") return null;
      const asked: OpenDialogOptions = {
        title,
        defaultPath,
        properties: ["openDirectory", "createDirectory"],
      };
      return oneOrAll(queued ?? (await pick(event, asked, multiple)), multiple);
    },

    async pickFile(event, options) {
      const { title, defaultPath, filters, multiple }: Asked = fieldsOf(options);
      const asked: OpenDialogOptions = { title, defaultPath, filters, properties: ["openFile"] };
      // The dialog opens only if the probe has no answer. Either result goes through oneOrAll, so
      // a queued list is cut to one path as well.
      return oneOrAll(probes?.takeFiles() ?? (await pick(event, asked, multiple)), multiple);
    },

    async pickFilesToAttach(event, options) {
      const { title, defaultPath, maxBytes }: Asked = fieldsOf(options);
      // Noted before the choice, so the folder is recorded even when the member cancels.
      probes?.noteAttachPickerFolder(rawText(defaultPath));
      const asked: OpenDialogOptions = { title, defaultPath, properties: ["openFile"] };
      // Several files may always be picked here, whatever the page sent as multiple.
      const paths = probes?.takeFiles() ?? (await pick(event, asked, true));
      // Null means cancelled, while an empty list means that nothing chosen was a file. After a
      // cancel maxBytes is not checked.
      return paths && readPickedFiles(paths, maxBytes);
    },

    async saveFile(event, options) {
      const { title, defaultPath, filters }: Asked = fieldsOf(options);
      const { canceled, filePath } = await showSaveDialog(event, { title, defaultPath, filters });
      return canceled || !filePath ? null : filePath;
    },
  };
}

/**
 * From ["/a", "/b"] this gives "/a", or the whole list if multiple is true. An empty list becomes
 * null for a single pick but stays a list for several, and null stays null.
 */
const oneOrAll = (paths: string[] | null, multiple: unknown) =>
  multiple === true ? paths : (paths?.[0] ?? null);

/**
 * Reads one file after another, and leaves out what is no file. One that can't be read fails them all:
 * the member would take it for attached.
 */
async function readPickedFiles(paths: string[], maxBytes: unknown): Promise<PickedFile[]> {
  // Checked before any file is touched. Zero is allowed, and then only empty files come with data.
  if (typeof maxBytes !== "number" || !Number.isFinite(maxBytes) || maxBytes < 0) {
    throw new TypeError("maxBytes must be a number of bytes");
  }
  const files: PickedFile[] = [];
  for (const path of paths) {
    const file = await readPickedFile(path, maxBytes);
    if (file) files.push(file);
  }
  return files;
}

async function readPickedFile(path: string, maxBytes: number): Promise<PickedFile | undefined> {
  // A link is followed, so a link to a file counts as a file. A path that is gone rejects here,
  // which fails the whole pick.
  const found = await stat(path);
  if (!found.isFile()) return undefined;
  const file = { name: basename(path), size: found.size };
  // The limit is inclusive. A larger file is still returned, with its name and size but no data,
  // so the page can tell that it was too large.
  return found.size <= maxBytes ? { ...file, data: await readNamed(path) } : file;
}
