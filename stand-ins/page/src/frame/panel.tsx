// The side panel: a row of tabs, and the view of the one in front.
import PanelRight from "lucide-react/icons/panel-right";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useEffect, useRef, useState } from "react";
import { useApp } from "../app/context.ts";
import { type PanelTab, tabsBeside } from "../app/panel.ts";
import { useStore } from "../app/store.ts";
import { Button, IconButton } from "../ui/button.tsx";
import { Boundary } from "../ui/errors.tsx";
import { Empty } from "../ui/layout.tsx";
import { Menu } from "../ui/menu.tsx";

/**
 * In CSS pixels: the width at first, the floor for every resize, and the change for one press of
 * an arrow key.
 */
const WIDTH = { usual: 440, least: 300, step: 24 };

export function Panel() {
  const app = useApp();
  const state = useStore(app.panel.state);
  // `listed` gets buttons in the tab row, while the views below are drawn from all of
  // `state.tabs`.
  const { listed, active } = tabsBeside(state, useStore(app.place).chatId);
  const [width, setWidth] = useState(WIDTH.usual);
  const activeTab = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they say which element that is
  useEffect(() => {
    // "nearest" moves nothing when the tab is already in sight. Opening the panel counts as a
    // change too, because a hidden panel has no layout to scroll.
    activeTab.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [active?.id, state.isOpen]);

  const kinds = app.slot("panelTabs");
  // Relies on each open tab's kind being registered by some feature under `panelTabs`; the lookups
  // below use the result unchecked.
  const kindOf = (tab: PanelTab) => kinds.find(({ kind }) => kind === tab.kind)!;
  // Kinds without an `offer` are left out, so they can be opened only from elsewhere. The "New
  // tab" menu and the empty panel share this list.
  const offers = kinds.flatMap(({ offer, icon }) =>
    offer ? [{ title: offer.title, icon, run: () => offer.open(app) }] : [],
  );
  // A kind with its own `onClose` takes over completely: the tab stays until that handler closes
  // it. The result is returned so that the button stays busy while a promise is pending.
  function close(tab: PanelTab) {
    const { onClose } = kindOf(tab);
    return onClose ? onClose(tab, app) : app.panel.close(tab.id);
  }

  return (
    <aside className="panel" aria-label="Side panel" hidden={!state.isOpen} style={{ width }}>
      <Resizer width={width} onResize={(next) => setWidth(Math.max(next, WIDTH.least))} />
      <header className="title-row">
        <div className="tabs" role="tablist">
          {listed.map((tab) => {
            const Icon = kindOf(tab).icon;
            return (
              <div key={tab.id} ref={tab === active ? activeTab : null} className="tab">
                <button
                  type="button"
                  role="tab"
                  className="line"
                  title={tab.title}
                  aria-selected={tab === active}
                  onClick={() => app.panel.select(tab.id)}
                  onContextMenu={(event) => kindOf(tab).onMenu?.(tab, app, event)}
                >
                  <Icon />
                  <span className="clip">{tab.title}</span>
                </button>
                <IconButton icon={X} label={`Close ${tab.title}`} onClick={() => close(tab)} />
              </div>
            );
          })}
        </div>
        <Menu label="New tab" icon={Plus} items={offers} />
        <span className="grow" />
        <IconButton icon={PanelRight} label="Hide side panel" onClick={app.panel.toggle} />
      </header>
      {state.tabs.map((tab) => {
        // Every tab's view stays mounted and is merely hidden, also when the tab isn't in front.
        // Unmounting would end what the view holds, such as a terminal's shell. `shown` is
        // stricter than `hidden`, as it is false for the front tab too while the panel is closed.
        const { View } = kindOf(tab);
        return (
          <div key={tab.id} className="tab-view" role="tabpanel" hidden={tab !== active}>
            <Boundary>
              <View tab={tab} shown={state.isOpen && tab === active} />
            </Boundary>
          </div>
        );
      })}
      {!active && (
        <Empty>
          Open something beside the chat.
          {offers.map(({ title, icon, run }) => (
            <Button key={title} icon={icon} onClick={run}>
              {title}
            </Button>
          ))}
        </Empty>
      )}
    </aside>
  );
}

/**
 * Reports the wanted width and leaves the lower limit to `Panel`, which keeps the state.
 */
function Resizer({ width, onResize }: { width: number; onResize(width: number): void }) {
  return (
    <hr
      className="resizer"
      tabIndex={0}
      aria-label="Width of the side panel"
      aria-orientation="vertical"
      aria-valuenow={width}
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={({ currentTarget, pointerId, clientX }) => {
        // Capture starts on press and the browser ends it on release, so plain hovering changes
        // nothing and a drag goes on when the pointer leaves the thin line. The panel sits at the
        // right edge: in a window 1400 wide, a pointer at 900 gives 500, and one at 1200 gives
        // 200, which `Panel` lifts to 300.
        if (currentTarget.hasPointerCapture(pointerId)) onResize(window.innerWidth - clientX);
      }}
      onKeyDown={({ key }) => {
        // The keys move the border, not the size: left widens the panel, from 440 to 464.
        if (key === "ArrowLeft") onResize(width + WIDTH.step);
        // At 300 this asks for 276, and the floor brings it back to 300.
        if (key === "ArrowRight") onResize(width - WIDTH.step);
      }}
    />
  );
}
