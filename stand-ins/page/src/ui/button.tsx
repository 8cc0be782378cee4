import { shownName } from "@ombrelay/types/shown-text";
import type { LucideIcon } from "lucide-react";
import LoaderCircle from "lucide-react/icons/loader-circle";
import { type ComponentProps, type MouseEvent, type ReactNode, useState } from "react";
import { useApp } from "../app/context.ts";

type Props = Omit<ComponentProps<"button">, "onClick"> & {
  look?: "plain" | "primary" | "danger" | "quiet";
  icon?: LucideIcon;
  /** While a returned promise is pending, the button is busy. A rejection is shown as a notice. */
  onClick?(event: MouseEvent<HTMLButtonElement>): unknown;
};

export function Button({ look = "plain", icon: Icon, onClick, children, ...rest }: Props) {
  const { notices } = useApp();
  const [isBusy, setBusy] = useState(false);

  function click(event: MouseEvent<HTMLButtonElement>) {
    if (isBusy) return;
    const result = onClick?.(event);
    if (!(result instanceof Promise)) return;
    setBusy(true);
    result.catch(notices.fail).finally(() => setBusy(false));
  }

  const className = `button ${look} ${children ? "" : "icon-only"} ${rest.className ?? ""}`;
  return (
    <button type="button" {...rest} className={className} aria-busy={isBusy} onClick={click}>
      {isBusy ? <Spinner /> : Icon && <Icon />}
      {children}
    </button>
  );
}

/** A button that shows only its icon; `label` is its name and its tooltip. */
export const IconButton = ({ label, ...rest }: Props & { label: string; icon: LucideIcon }) => (
  <Button look="quiet" aria-label={label} title={label} {...rest} />
);

type NavItemProps = ComponentProps<"button"> & {
  icon?: LucideIcon | undefined;
  current?: boolean;
  /** Shown at the end of the line, such as a badge. */
  trailing?: ReactNode;
};

/** A line of the sidebar, of a menu or of a list to choose from. */
export const NavItem = ({ icon: Icon, current, trailing, children, ...rest }: NavItemProps) => (
  <button type="button" className="nav-item" aria-current={current} {...rest}>
    {Icon && <Icon />}
    <span className="grow clip">
      {typeof children === "string" ? shownName(children) : children}
    </span>
    {trailing}
  </button>
);

type SwitchProps = { label: string; checked: boolean; onChange(checked: boolean): unknown };

export const Switch = ({ label, checked, onChange }: SwitchProps) => (
  <button
    type="button"
    role="switch"
    className="switch"
    aria-label={label}
    aria-checked={checked}
    onClick={() => onChange(!checked)}
  />
);

export const Spinner = () => <LoaderCircle className="spinner" />;
