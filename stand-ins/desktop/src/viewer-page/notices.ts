// The app's notifications, and short notes on what a real desktop would have opened.
import type { Shown } from "../remote/messages.ts";
import { byId, closeButton, element } from "./dom.ts";
import { focusApp } from "./keyboard.ts";
import { control } from "./link.ts";

/**
 * Draws two sorts of notice into the same place. Notes remove themselves, by a click or after a
 * delay. A notification stays as long as its entry is in the list of open ones: a click only sends
 * the answer, and the element goes when a later list no longer has its id.
 */
const NOTE_MS = 7000;

function drawNotice(title: string, body: string, onEnd: (click: boolean) => unknown) {
  // True means that the text was clicked, false that the notice was dismissed. The focus returns
  // to the app before either is reported.
  const end = (click: boolean) => () => {
    focusApp();
    return onEnd(click);
  };
  const words = [element("strong", {}, title), element("span", {}, body)];
  const notice = element(
    "div",
    { className: "notice" },
    element("button", { className: "words", onclick: end(true) }, ...words),
    closeButton("Dismiss", end(false)),
  );
  byId("notices").append(notice);
  return notice;
}

export function showNote(title: string, body = "") {
  const note = drawNotice(title, body, () => note.remove());
  setTimeout(() => note.remove(), NOTE_MS);
}

export function noteWhatHappened(entry: Shown) {
  if (entry.kind === "opened-path") showNote("A desktop would open this now", entry.path);
  if (entry.kind === "revealed-path")
    showNote("A desktop would show this in its folder", entry.path);
  if (entry.kind === "trashed") showNote("Moved to the trash folder", entry.movedTo);
  // Web addresses get no note; one such as "mailto:" does.
  if (entry.kind === "opened-address" && !/^https?:/.test(entry.url)) {
    showNote("A desktop would open this now", entry.url);
  }
  if (entry.kind === "call" && entry.name === "menu role") {
    showNote("That menu item needs the real desktop runtime");
  }
}

export function createNotifications() {
  const drawn = new Map<number, HTMLElement>();
  return (open: Shown[]) => {
    for (const [id, notice] of drawn) {
      if (open.some((entry) => entry.id === id)) continue;
      notice.remove();
      drawn.delete(id);
    }
    for (const entry of open) {
      // The list holds other kinds too, and a notification that is already drawn is left as it is.
      if (entry.kind !== "notification" || drawn.has(entry.id)) continue;
      const answer = (click: boolean) => control("answer", entry.id, { click });
      drawn.set(entry.id, drawNotice(entry.title, entry.body, answer));
    }
  };
}
