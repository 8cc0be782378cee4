import { PanelLeft } from "lucide-react";
import { useApp } from "../app/context.ts";
import { useStore } from "../app/store.ts";
import { IconButton } from "../ui/button.tsx";
import { Mark } from "../ui/layout.tsx";
import { Slot } from "./slot.tsx";

export function Sidebar() {
  const { sidebarOpen, slot } = useApp();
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
