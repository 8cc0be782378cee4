/*
 * Draws a button that opens a popover list of actions. The browser opens and closes the list
 * through the id that the button and the list share, and the toggle event carries the result back
 * into `isOpen`, which tells `useCovering` that something lies over the page.
 */
import type { LucideIcon } from "lucide-react";
import Ellipsis from "lucide-react/icons/ellipsis";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { useApp } from "../app/context.ts";
import { Button, NavItem } from "./button.tsx";
import { useCovering } from "./dialog.tsx";
import { focusNeighbour } from "./focus.ts";

export type MenuItem = { title: string; icon?: LucideIcon; run(): unknown };

type Props = {
  label: string;
  icon?: LucideIcon;
  /** The button's text; without it the button shows its icon alone. */
  text?: string;
  items: MenuItem[];
};

/** A button with a menu. An item's failure is shown as a notice. */
export function Menu({ label, icon = Ellipsis, text, items }: Props) {
  const { notices } = useApp();
  const id = useId();
  const menu = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  useCovering(isOpen);

  function choose({ run }: MenuItem) {
    // Hiding comes before the action, so the menu does not stay open while a slow one runs.
    menu.current?.hidePopover();
    // `Promise.try` turns a synchronous throw into a rejection, so both kinds of failure reach the
    // notices.
    Promise.try(run).catch(notices.fail);
  }

  return (
    <>
      <Button
        look="quiet"
        icon={icon}
        aria-label={label}
        title={label}
        aria-haspopup="menu"
        popoverTarget={id}
      >
        {text}
      </Button>
      <div
        id={id}
        ref={menu}
        className="menu"
        role="menu"
        popover="auto"
        onKeyDown={(event: KeyboardEvent<HTMLElement>) =>
          focusNeighbour(event, event.currentTarget)
        }
        onToggle={({ newState }) => {
          setOpen(newState === "open");
          // The arrow keys are heard on the list, so the focus has to move inside it first.
          if (newState === "open") menu.current?.querySelector("button")?.focus();
        }}
      >
        {items.map((item, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two items may have one title
          <NavItem key={at} role="menuitem" icon={item.icon} onClick={() => choose(item)}>
            {item.title}
          </NavItem>
        ))}
      </div>
    </>
  );
}
