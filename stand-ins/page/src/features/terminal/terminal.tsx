// The member's own shell, in a tab of the side panel.
import "./terminal.css";
import SquareTerminal from "lucide-react/icons/square-terminal";
import { useEffect, useRef, useState } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import type { PanelTab } from "../../app/panel.ts";
import { ErrorText } from "../../ui/errors.tsx";
import { Empty } from "../../ui/layout.tsx";

export const terminal: Feature = {
  panelTabs: [
    {
      kind: "terminal",
      icon: SquareTerminal,
      View: TerminalView,
      offer: { title: "Terminal", open: openTerminal },
    },
  ],
  actions: [{ id: "new-terminal", title: "New terminal", icon: SquareTerminal, run: openTerminal }],
};

/**
 * The project is looked up by the id in the current place, and its path travels as the tab's
 * `data`. Later moves to another project leave an open terminal in its first folder. With no
 * matching project the folder is undefined.
 */
function openTerminal({ panel, projects, place }: App) {
  const folder = projects.find(place.get().projectId)?.path;
  // A fresh random id makes each opening a new tab, so one project can have several shells side by
  // side.
  panel.open({ id: crypto.randomUUID(), kind: "terminal", title: "Terminal", data: folder });
}

function TerminalView({ tab: { id, data: folder }, shown }: { tab: PanelTab; shown: boolean }) {
  const { bridge, panel } = useApp();
  const element = useRef<HTMLDivElement>(null);
  const [error, setError] = useState<unknown>();

  useEffect(() => {
    // Aborting is the only way this view ends its shell. If the tab goes before the import
    // settles, `runTerminal` gets a signal that is already aborted and returns before it creates
    // anything.
    const closed = new AbortController();
    const needs = {
      shells: bridge.terminal,
      element: element.current!,
      folder: folder as string | undefined,
      onExit: () => panel.close(id),
    };
    import("./run-terminal.ts")
      .then(({ runTerminal }) => runTerminal(needs, closed.signal))
      .catch(setError);
    return () => closed.abort();
  }, [bridge, panel, id, folder]);

  useEffect(() => {
    // The emulator puts its own textarea inside the element. It isn't there yet on the first run,
    // where `runTerminal` takes the focus itself; this covers coming back to the tab.
    if (shown) element.current?.querySelector("textarea")?.focus();
  }, [shown]);

  if (!error) return <div ref={element} className="terminal-box" />;
  return (
    <Empty>
      <ErrorText error={error} />
    </Empty>
  );
}
