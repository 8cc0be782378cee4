// Hands a member's keys and clicks to a page, after the app has had its chance to refuse them.
import { raise } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { KeyInput, Modifiers, MouseInput } from "../remote/messages.ts";
import type { Page } from "./page.ts";

/**
 * Indexed by the DOM's button number: 0 is left, 1 middle and 2 right.
 */
const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
const MOUSE_TYPES = {
  mouseDown: "mousePressed",
  mouseUp: "mouseReleased",
  mouseMove: "mouseMoved",
  mouseWheel: "mouseWheel",
} as const;

/** On macOS the system turns these keys into commands, and a headless Chromium has no system. */
const WITH_COMMAND_KEY: Record<string, string> = {
  a: "selectAll",
  c: "copy",
  x: "cut",
  z: "undo",
  arrowleft: "moveToLeftEndOfLine",
  arrowright: "moveToRightEndOfLine",
  arrowup: "moveToBeginningOfDocument",
  arrowdown: "moveToEndOfDocument",
  backspace: "deleteToBeginningOfLine",
};

/**
 * The protocol's bit field: control with shift gives 2 | 8 = 10.
 */
const bitsOf = ({ alt, control, meta, shift }: Modifiers) =>
  (alt ? 1 : 0) | (control ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0);

/**
 * With the command key held, shift turns "z" into redo and a move into a selection: arrowleft
 * gives "moveToLeftEndOfLineAndModifySelection". Other commands are dropped with shift, so shift
 * and "c" copies nothing.
 */
function commandsOf({ type, key, meta, shift }: KeyInput): string[] {
  const command = type === "keyDown" && meta ? WITH_COMMAND_KEY[key.toLowerCase()] : undefined;
  if (!command || !shift) return command ? [command] : [];
  if (command === "undo") return ["redo"];
  return command.startsWith("move") ? [`${command}AndModifySelection`] : [];
}

export async function sendKey(page: Page, input: KeyInput): Promise<void> {
  const { key, code, text, keyCode, isAutoRepeat } = input;
  // A true result means that the app has refused the key, and nothing reaches the page.
  if (raise(page.contents, "before-input-event", {}, { ...input, isComposing: false })) return;
  // A key that types no text, such as an arrow, goes as "rawKeyDown", which produces no character.
  const type = input.type === "keyDown" && !text ? "rawKeyDown" : input.type;
  raise(page.contents, "input-event", {}, { type, key });
  await page
    .send("Input.dispatchKeyEvent", {
      type,
      key,
      code,
      text,
      windowsVirtualKeyCode: keyCode,
      autoRepeat: isAutoRepeat,
      modifiers: bitsOf(input),
      commands: commandsOf(input),
    })
    .catch(ignoreGone);
}

export async function sendMouse(page: Page, input: MouseInput): Promise<void> {
  const { type, x, y, buttons, clickCount, deltaX = 0, deltaY = 0 } = input;
  const isPress = type === "mouseDown" || type === "mouseUp";
  // A move names the left button while bit 1 of the held buttons is set, as in a drag. Other held
  // buttons show only in the bit field.
  const button = isPress ? BUTTONS[input.button] : buttons & 1 ? "left" : "none";
  // Noted before the app is asked, so the position is current even when the event is refused.
  page.pointer = { x, y };
  if (raise(page.contents, "before-mouse-event", {}, { type, x, y, button, clickCount })) return;
  raise(page.contents, "input-event", {}, { type });
  await page
    .send("Input.dispatchMouseEvent", {
      type: MOUSE_TYPES[type],
      ...inputPoint(page, input),
      button,
      buttons,
      clickCount,
      deltaX: deltaX / page.zoom,
      deltaY: deltaY / page.zoom,
      modifiers: bitsOf(input),
    })
    .catch(ignoreGone);
}

export async function dropFiles(page: Page, point: { x: number; y: number }, files: string[]) {
  const drag = { ...inputPoint(page, point), data: { items: [], files, dragOperationsMask: 1 } };
  // Each step is awaited, because a drop counts only after the drag has entered and moved over the
  // page.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await page.send("Input.dispatchDragEvent", { type, ...drag }).catch(ignoreGone);
  }
}

/** Chromium takes input in the pixels of the picture that it draws. */
function inputPoint({ zoom, pictureScale }: Page, { x, y }: { x: number; y: number }) {
  // At zoom 1.25 and a picture scale of 2.5, x = 100 becomes 80 in the layout and 200 in the
  // picture. Wheel distances don't pass through here; they are only divided by the zoom.
  return { x: (x / zoom) * pictureScale, y: (y / zoom) * pictureScale };
}
