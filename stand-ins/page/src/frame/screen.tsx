import PanelLeft from "lucide-react/icons/panel-left";
import PanelRight from "lucide-react/icons/panel-right";
import type { ReactNode } from "react";
import { useApp } from "../app/context.ts";
import { useStore } from "../app/store.ts";
import { IconButton } from "../ui/button.tsx";

type Props = {
  title: ReactNode;
  /** Buttons for the title row. */
  actions?: ReactNode;
  /** The children lay themselves out, in place of the usual scrolling column. */
  bare?: boolean;
  children: ReactNode;
};

/** What a screen stands in: the title row, and a column for its `<Section>`s. */
export function Screen({ title, actions, bare, children }: Props) {
  const { sidebarOpen, panel } = useApp();
  const isSidebarOpen = useStore(sidebarOpen);
  const isPanelOpen = useStore(panel.state).isOpen;
  return (
    <>
      <header className="title-row">
        {!isSidebarOpen && (
          <IconButton icon={PanelLeft} label="Show sidebar" onClick={() => sidebarOpen.set(true)} />
        )}
        <h1 className="grow clip">{title}</h1>
        {actions}
        {!isPanelOpen && (
          <IconButton icon={PanelRight} label="Show side panel" onClick={panel.toggle} />
        )}
      </header>
      {bare ? (
        children
      ) : (
        <div className="scroller">
          <div className="column">{children}</div>
        </div>
      )}
    </>
  );
}
