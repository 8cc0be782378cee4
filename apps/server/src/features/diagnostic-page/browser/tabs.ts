/*
 * Keeps one tab selected by click or key, shows its panel, hides the others and runs the tab's
 * extra action.
 */
import { byId } from "./elements.ts";

/** Wires the Host card's tabs; `onSelect` names what a tab does besides showing its panel. */
export function wireTabs(onSelect: Record<string, () => Promise<void>>): void {
  const tabs = [...byId("tabs").children] as HTMLElement[];

  function select(chosen: HTMLElement) {
    for (const tab of tabs) {
      tab.ariaSelected = String(tab === chosen);
      // Only the chosen tab is reached with the Tab key; arrows, Home and End move between tabs.
      tab.tabIndex = tab === chosen ? 0 : -1;
      byId(tab.getAttribute("aria-controls") ?? "").hidden = tab !== chosen;
    }
    chosen.focus();
    void onSelect[chosen.id]?.();
  }

  tabs.forEach((tab, index) => {
    tab.onclick = () => select(tab);
    tab.onkeydown = (event) => {
      const places: Record<string, number> = {
        ArrowRight: index + 1,
        ArrowLeft: index - 1,
        Home: 0,
        End: -1,
      };
      const place = places[event.key];
      if (place === undefined) return;
      event.preventDefault();
      // Wraps at both ends: with four tabs, right of the last is 4 % 4 = 0, and left of the first
      // is -1, which at() reads as the last.
      select(tabs.at(place % tabs.length) as HTMLElement);
    };
  });
}
