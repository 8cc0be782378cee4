// Message boxes and pickers. One that belongs to a window behind waits until that is in front.
import type { Answer, Shown, ShownOf, ViewerState } from "../remote/messages.ts";
import { button, element, whenChanged } from "./dom.ts";
import { focusApp } from "./keyboard.ts";
import { control } from "./link.ts";
import { drawPicker } from "./picker.ts";

function drawMessageBox(box: ShownOf<"message-box">, answer: (answer: Answer) => unknown) {
  const buttons = box.buttons.map((label, index) => {
    const isDefault = index === box.defaultId;
    const made = button(label, isDefault ? "primary" : "plain", () => answer({ button: index }));
    // showModal puts the focus on the autofocus element, so Enter presses the default button.
    return Object.assign(made, { autofocus: isDefault });
  });
  return element(
    "dialog",
    { role: "alertdialog", ariaLabel: box.title || box.message },
    element("h1", {}, box.message),
    box.detail !== "" && element("p", {}, box.detail),
    element("footer", {}, ...buttons),
  );
}

export function createDialogs() {
  let current: HTMLDialogElement | undefined;
  let home = "";

  // Compared as JSON, so a new state with the same entry leaves the open dialog alone, along with
  // its focus and whatever was entered in it.
  const draw = whenChanged((entry: Shown | undefined) => {
    current?.remove();
    focusApp();
    if (entry?.kind !== "message-box" && entry?.kind !== "picker") return;
    const answer = (given: Answer) => control("answer", entry.id, given);
    current =
      entry.kind === "picker" ? drawPicker(entry, home, answer) : drawMessageBox(entry, answer);
    // Escape closes it. Removing it, once it is answered, raises no such event.
    current.onclose = () => answer({});
    document.body.append(current);
    // The dialog has to be in the document first, or showModal throws.
    current.showModal();
  });

  return (state: Pick<ViewerState, "open" | "windows" | "home">) => {
    // Set before draw, which reads it for a picker. A change of home alone redraws nothing.
    home = state.home;
    // An entry with a null window, or one that isn't listed, doesn't count as behind and shows at
    // once. If no entry is left, draw gets undefined and just removes the old dialog.
    const isBehind = (id: number | null) => state.windows.some((it) => it.id === id && !it.focused);
    draw(state.open.find((entry) => "windowId" in entry && !isBehind(entry.windowId)));
  };
}
