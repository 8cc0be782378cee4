/*
 * Turns Electron's dialog calls into entries of the shown record and waits for their answers.
 * Message boxes and pickers both go through `ask`, which ties the wait to the window and to the
 * caller's signal. A cancelled entry comes back as an empty answer, and each kind of dialog
 * translates that into its own form of cancelling. In a headless run that doesn't hold dialogs,
 * this happens at once.
 */
import type { BaseWindow, Dialog, MessageBoxOptions, OpenDialogOptions } from "electron";
import { apiObject } from "../api/objects.ts";
import { type Context, requireReady } from "../context.ts";
import type { Picker, ShownInput } from "../remote/messages.ts";

type Arguments<Options> = [Options] | [BaseWindow | undefined, Options];
type PickerOptions = Omit<OpenDialogOptions, "properties"> & { properties?: string[] };

function split<Options>(args: Arguments<Options>) {
  // Counts the arguments, so an explicit `undefined` for the window still leaves the options in
  // second place.
  const [window, options] = args.length === 2 ? args : [undefined, args[0]];
  return { window, options };
}

export function createDialog(context: Context): Dialog {
  const { app, shown } = context;

  /** A dialog is cancelled when its window closes. */
  async function ask(input: ShownInput, window?: BaseWindow, signal?: AbortSignal) {
    const closed = new AbortController();
    const cancel = () => closed.abort();
    window?.once("closed", cancel);
    const answer = await shown.ask(
      input,
      AbortSignal.any([closed.signal, signal ?? closed.signal]),
    );
    // An answered dialog must let go of its window, or each one would leave a listener there until
    // the window closes.
    window?.off("closed", cancel);
    return answer;
  }

  async function showMessageBox(...args: Arguments<MessageBoxOptions>) {
    const { window, options } = split(args);
    const { type = "none", title = "", message, detail = "", defaultId = 0 } = options;
    const buttons = options.buttons?.length ? options.buttons : ["OK"];
    // For `["Save", "Don't save", "Cancel"]` this finds 2. Without such a label it is -1, which
    // the next line raises to 0, the first button.
    const namedCancel = buttons.findIndex((label) => /^(cancel|no)$/i.test(label));
    const cancelId = options.cancelId ?? Math.max(namedCancel, 0);
    const box = { type, title, message, detail, buttons, defaultId, cancelId };
    const input = { kind: "message-box", windowId: window?.id ?? null, ...box } as const;
    // An answer without a button is a cancelled box. One that names a button by its label is
    // turned into its index below.
    const { button = cancelId } = await ask(input, window, options.signal);
    const response = typeof button === "string" ? buttons.indexOf(button) : button;
    return { response, checkboxChecked: false };
  }

  async function pick(args: Arguments<PickerOptions>, isSave: boolean): Promise<string[]> {
    requireReady(context, "dialog");
    const { window, options } = split(args);
    const { title = "", buttonLabel = "", filters = [], properties = [] } = options;
    // `openDirectory` wins when files are allowed as well.
    const opens = properties.includes("openDirectory") ? "folder" : "file";
    const picker: Picker = {
      kind: "picker",
      windowId: window?.id ?? null,
      picks: isSave ? "save" : opens,
      multiple: properties.includes("multiSelections"),
      defaultPath: options.defaultPath ?? app.getPath("home"),
      title,
      buttonLabel,
      filters,
    };
    return (await ask(picker, window)).paths ?? [];
  }

  return apiObject<Dialog>("dialog", {
    showMessageBox(...args: Arguments<MessageBoxOptions>) {
      // The check sits here and not in the inner function, so that `showErrorBox` works before the
      // app is ready.
      requireReady(context, "dialog");
      return showMessageBox(...args);
    },
    showErrorBox: (message, detail) => void showMessageBox({ type: "error", message, detail }),
    async showOpenDialog(...args: Arguments<PickerOptions>) {
      const filePaths = await pick(args, false);
      return { canceled: filePaths.length === 0, filePaths };
    },
    async showSaveDialog(...args: Arguments<PickerOptions>) {
      // A save takes the first path; none at all gives "", which counts as cancelled.
      const [filePath = ""] = await pick(args, true);
      return { canceled: filePath === "", filePath };
    },
  });
}
