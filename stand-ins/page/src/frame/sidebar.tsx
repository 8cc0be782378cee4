/*
 * Draws the left navigation from what the features add to three slots, and hides it when the
 * window is too narrow. Whether it shows is kept in the app's `sidebarOpen` store, which the
 * button here, the one in `Screen` and the width watcher all write. The watcher's limit depends on
 * whether the side panel is open.
 */
import PanelLeft from "lucide-react/icons/panel-left";
import { useEffect, useRef } from "react";
import { useApp } from "../app/context.ts";
import { useStore } from "../app/store.ts";
import { IconButton } from "../ui/button.tsx";
import { Mark } from "../ui/layout.tsx";
import { Slot } from "./slot.tsx";

/** The window's widths below which the sidebar leaves too little room for the rest. */
const CRAMPED_BELOW = { alone: 680, withPanel: 960 };

export function Sidebar() {
  const { sidebarOpen, slot } = useApp();
  useMakeRoom();
  return (
    <nav className="sidebar" aria-label="Sidebar" hidden={!useStore(sidebarOpen)}>
      <header className="title-row">
        <Mark />
        <strong className="grow clip">Plenvo</strong>
        <IconButton icon={PanelLeft} label="Hide sidebar" onClick={() => sidebarOpen.set(false)} />
      </header>
      <div className="sidebar-part">
        <Slot views={slot("sidebarEntries")} props={{}} />
      </div>
      <div className="sidebar-part sidebar-sections">
        <Slot views={slot("sidebarSections")} props={{}} />
      </div>
      <footer className="sidebar-part">
        <Slot views={slot("sidebarFooter")} props={{}} />
      </footer>
    </nav>
  );
}

/** Hides the sidebar when the window gets cramped, and brings it back when there is room again. */
function useMakeRoom() {
  const { sidebarOpen, panel } = useApp();
  const { isOpen } = useStore(panel.state);
  // Tells hiding for lack of room from hiding by the member, since only the first may be undone.
  const wasHiddenForRoom = useRef(false);
  useEffect(() => {
    const cramped = matchMedia(`(width < ${CRAMPED_BELOW[isOpen ? "withPanel" : "alone"]}px)`);
    function follow() {
      // In a window 900 wide, opening the panel raises the limit to 960: the sidebar hides and the
      // ref becomes true. Closing it lowers the limit to 680, and the sidebar returns. One that
      // the member hid leaves both values false and stays hidden.
      const isWanted = sidebarOpen.get() || wasHiddenForRoom.current;
      wasHiddenForRoom.current = isWanted && cramped.matches;
      sidebarOpen.set(isWanted && !cramped.matches);
    }
    // The listener reports only later crossings of the limit, so the present width is applied
    // here.
    follow();
    cramped.addEventListener("change", follow);
    return () => cramped.removeEventListener("change", follow);
  }, [sidebarOpen, isOpen]);
}
