// One button for each window, in the viewer's top row.
import type { ViewerState } from "../remote/messages.ts";
import { button, byId, closeButton, element, whenChanged } from "./dom.ts";
import { focusApp } from "./keyboard.ts";
import { control } from "./link.ts";

/**
 * Reduces the viewer's state to what the tabs show, and redraws the row from that through
 * whenChanged. Clicking a tab or its close button only sends an action for the window's id; the
 * row itself follows from the next state.
 */
type Tab = { id: number; title: string; focused: boolean; isAsking: boolean };

function drawTab({ id, title, focused, isAsking }: Tab) {
  const act = (action: string) => () => {
    focusApp();
    return control("actOnWindow", id, action);
  };
  const tab = element(
    "div",
    { className: "window" },
    Object.assign(button(title, "title", act("focus")), { title, ariaCurrent: String(focused) }),
    closeButton(`Close ${title}`, act("close")),
  );
  tab.classList.toggle("front", focused);
  tab.classList.toggle("asking", isAsking && !focused);
  return tab;
}

export function createWindowList() {
  const draw = whenChanged((tabs: Tab[]) => byId("windows").replaceChildren(...tabs.map(drawTab)));
  return ({ windows, open }: ViewerState) =>
    draw(
      windows.map(({ id, title, foreign, focused }, index) => {
        // Counts earlier windows with the same title: three called "Notes" become "Notes", "Notes
        // (2)" and "Notes (3)". The "Browser:" prefix plays no part in the comparison.
        const namesakes = windows.slice(0, index).filter((other) => other.title === title).length;
        const numbered = namesakes > 0 ? `${title} (${namesakes + 1})` : title;
        return {
          id,
          title: foreign ? `Browser: ${numbered}` : numbered,
          focused,
          isAsking: open.some((entry) => "windowId" in entry && entry.windowId === id),
        };
      }),
    );
}
