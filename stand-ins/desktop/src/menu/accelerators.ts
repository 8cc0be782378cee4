import type { KeyPress } from "../contents/reports.ts";

const KEY_NAMES: Record<string, string[]> = {
  // On most keyboards "+" is on the key of "=", and the shortcut works without Shift.
  plus: ["+", "="],
  space: [" "],
  esc: ["escape"],
  return: ["enter"],
  up: ["arrowup"],
  down: ["arrowdown"],
  left: ["arrowleft"],
  right: ["arrowright"],
};

/** "CmdOrCtrl" takes either key, since the viewer may run on another system than the app. */
export function matchesAccelerator(accelerator: string, press: KeyPress): boolean {
  const parts = accelerator.toLowerCase().split("+");
  const key = parts.pop()!;
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const commandFits = has("cmdorctrl", "commandorcontrol")
    ? press.control !== press.meta
    : press.control === has("ctrl", "control") &&
      press.meta === has("cmd", "command", "meta", "super");
  return (
    (KEY_NAMES[key] ?? [key]).includes(press.key.toLowerCase()) &&
    commandFits &&
    press.alt === has("alt", "option") &&
    (key === "plus" || press.shift === has("shift"))
  );
}
