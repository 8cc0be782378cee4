// Keys go to the app through an unseen text field, which also gets pastes and composed text.
import type { Modifiers } from "../remote/messages.ts";
import { byId } from "./dom.ts";
import type { Send } from "./link.ts";

export const modifiersOf = (event: KeyboardEvent | MouseEvent): Modifiers => ({
  alt: event.altKey,
  control: event.ctrlKey,
  meta: event.metaKey,
  shift: event.shiftKey,
});

export const focusApp = () => byId("keyboard").focus({ preventScroll: true });

export function forwardKeyboard(send: Send) {
  const field = byId("keyboard") as HTMLTextAreaElement;

  function onKey(event: KeyboardEvent) {
    const { key, code, keyCode, repeat: isAutoRepeat } = event;
    const isCommand = event.ctrlKey || event.metaKey;
    const isComposed = event.isComposing || ["Dead", "Process", "Unidentified"].includes(key);
    const isPaste =
      (isCommand && key.toLowerCase() === "v") || (event.shiftKey && key === "Insert");
    // The browser turns these into the events below; F10 opens the viewer's menu.
    if (isComposed || isPaste || key === "F10") return;
    event.preventDefault();
    // Windows reports AltGr as Ctrl and Alt, although it types a character.
    const isAltGraph = event.getModifierState("AltGraph");
    const modifiers = { ...modifiersOf(event), ...(isAltGraph && { alt: false, control: false }) };
    const type = event.type === "keydown" ? "keyDown" : "keyUp";
    const character = key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
    const text = type === "keyDown" && (!isCommand || isAltGraph) ? character : undefined;
    send({ kind: "key", input: { type, key, code, keyCode, isAutoRepeat, text, ...modifiers } });
  }

  function sendTyped() {
    if (field.value) send({ kind: "text", text: field.value });
    field.value = "";
  }

  field.addEventListener("keydown", onKey);
  field.addEventListener("keyup", onKey);
  field.addEventListener("input", (event) => event.isComposing || sendTyped());
  field.addEventListener("compositionend", sendTyped);
  field.addEventListener("paste", (event) => {
    event.preventDefault();
    send({ kind: "paste", text: event.clipboardData?.getData("text/plain") ?? "" });
  });
  focusApp();
}
