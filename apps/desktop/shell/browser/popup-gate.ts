// The web view has no pop-up blocker and doesn't say whether a gesture opened a window. So a page may
// open one thing, a window, a mail or an app link, right after each click or key.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { WebContents } from "electron";

export const POPUP_AFTER_INPUT_MS = 1000;

const CLICK_OR_KEY: ReadonlySet<string> = new Set([
  "mouseDown",
  "rawKeyDown",
  "keyDown",
  "touchEnd",
]);

/** Escape, and a modifier or lock key by itself. */
export const NO_GESTURE_KEYS: ReadonlySet<string> = new Set([
  "Escape",
  "Accel",
  "Alt",
  "AltGraph",
  "CapsLock",
  "Control",
  "Fn",
  "FnLock",
  "Hyper",
  "Meta",
  "NumLock",
  "ScrollLock",
  "Shift",
  "ShiftLevel5",
  "Super",
  "Symbol",
  "SymbolLock",
]);

type Input = { type: string; key?: string; control?: boolean; meta?: boolean };

export const isClickOrKey = ({ type, key = "" }: Input) =>
  CLICK_OR_KEY.has(type) && !NO_GESTURE_KEYS.has(key);

/**
 * Whether a key, as it reaches the view before the page, writes or pastes text. "Process" is what any key
 * is called that goes into a Chinese, Japanese or Korean word.
 */
export const isTextKey = ({ key = "", control, meta }: Input) =>
  key === "Process" || (key.length === 1 && (!(control || meta) || /^v$/i.test(key)));

export function onClickOrKey(page: WebContents, listener: (input: Input) => void) {
  const onInput = (_event: unknown, input: Input) => isClickOrKey(input) && listener(input);
  page.on("input-event", onInput);
  // Input in a frame of another site is noticed only here.
  page.on("before-mouse-event", onInput);
  page.on("before-input-event", onInput);
}

export type PopupGate = ReturnType<typeof createPopupGate>;

export function createPopupGate(now = steadyNow) {
  let inputAt = Number.NEGATIVE_INFINITY;
  const isOpen = () => now() - inputAt <= POPUP_AFTER_INPUT_MS;
  return {
    isOpen,
    input() {
      inputAt = now();
    },
    /** Whether something may open now. A yes uses the input up. */
    take(): boolean {
      const mayOpen = isOpen();
      if (mayOpen) inputAt = Number.NEGATIVE_INFINITY;
      return mayOpen;
    },
  };
}
