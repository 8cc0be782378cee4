// The pieces that screens, settings sections and cards are built from.
import { shownName } from "@ombrelay/types/shown-text";
import type { LucideIcon } from "lucide-react";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { IconButton } from "./button.tsx";

/** A title can be the name of a file, a skill or a page that somebody else gave it. */
const shown = (title: ReactNode) => (typeof title === "string" ? shownName(title) : title);

type Children = { children?: ReactNode };
type Titled = Children & { title: ReactNode; description?: ReactNode };

/** A heading with its buttons, above its content. */
export const Section = ({
  title,
  description,
  actions,
  children,
}: Titled & { actions?: ReactNode }) => (
  <section className="stack">
    <header className="section-header">
      <div className="grow">
        <h2>{title}</h2>
        {description && <p className="soft">{description}</p>}
      </div>
      {actions && <div className="line wrap">{actions}</div>}
    </header>
    {children}
  </section>
);

/** A framed list of `<Row>`s. */
export const Rows = ({ children }: Children) => <div className="rows">{children}</div>;

/** One setting or one entry of a list. The children are its controls. */
export const Row = ({
  icon: Icon,
  title,
  description,
  children,
}: Titled & { icon?: LucideIcon }) => (
  <div className="row">
    {Icon && <Icon className="soft" />}
    <div className="grow">
      <div>{shown(title)}</div>
      {description && <div className="soft small">{description}</div>}
    </div>
    {children && <div className="line wrap">{children}</div>}
  </div>
);

type CardProps = Children & { title: string; icon?: LucideIcon; actions?: ReactNode };

/** A framed box in a chat, with its buttons at the bottom. */
export const Card = ({ title, icon: Icon, actions, children }: CardProps) => (
  <section className="card stack" aria-label={title}>
    <h3 className="line">
      {Icon && <Icon className="soft" />}
      {shown(title)}
    </h3>
    {children}
    {actions && <div className="line wrap end">{actions}</div>}
  </section>
);

/** A form's control with its label. */
export const Field = ({ label, children }: Children & { label: string }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the child is the control
  <label className="field">
    <span className="soft small">{label}</span>
    {children}
  </label>
);

export const Badge = ({ tone, children }: Children & { tone?: "good" | "warning" | "danger" }) => (
  <span className={`badge ${tone ?? ""}`}>{children}</span>
);

type ChipProps = Children & {
  label: string;
  icon?: ReactNode;
  hint?: string;
  onRemove?(): unknown;
};

export const Chip = ({ label, icon, hint, onRemove, children }: ChipProps) => (
  <span className="chip" title={hint}>
    {icon}
    <span className="clip">{shown(label)}</span>
    {children}
    {onRemove && <IconButton icon={X} label={`Remove ${label}`} onClick={onRemove} />}
  </span>
);

/** What stands in place of a list without entries. */
export const Empty = ({ icon: Icon, children }: Children & { icon?: LucideIcon }) => (
  <div className="empty">
    {Icon && <Icon />}
    {children}
  </div>
);

export const Mark = () => <img className="mark" src="brivane-mark.png" alt="" />;

/** Fills the window in place of the app: for the start, its failure and the gates. */
export const Splash = ({ title, description, children }: Partial<Titled>) => (
  <main className="splash">
    <Mark />
    {title && <h1>{title}</h1>}
    {description && <p className="soft">{description}</p>}
    {children}
  </main>
);
