import { shownName } from "@ombrelay/types/shown-text";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { App } from "../app/app.ts";
import { useApp } from "../app/context.ts";
import { Button } from "./button.tsx";
import { Field } from "./layout.tsx";
import { Notices } from "./notices.tsx";

type Props = {
  title: string;
  wide?: boolean;
  /** Escape, or a click beside the dialog unless that would lose a text that the member wrote. */
  onClose(): void;
  /** Enter in a field, or a button of type "submit". */
  onSubmit?(values: FormData): unknown;
  actions?: ReactNode;
  children?: ReactNode;
};

/** A modal dialog whose content is a form. */
export function Dialog({ title, wide, onClose, onSubmit, actions, children }: Props) {
  const element = useRef<HTMLDialogElement>(null);
  const [holdsText, setHoldsText] = useState(false);
  useCovering(true);
  useLayoutEffect(() => {
    const dialog = element.current!;
    dialog.showModal();
    return () => dialog.close(); // gives the focus back
  }, []);

  return (
    <dialog
      ref={element}
      className={`dialog ${wide ? "wide" : ""}`}
      aria-label={title}
      closedby={holdsText ? "closerequest" : "any"}
      onClose={() => onClose()}
    >
      <form
        className="stack"
        onInput={({ target }) => target instanceof HTMLTextAreaElement && setHoldsText(true)}
        onSubmit={(event) => {
          event.preventDefault();
          onSubmit?.(new FormData(event.currentTarget));
        }}
      >
        <h2>{shownName(title)}</h2>
        {children}
        {actions && <div className="line wrap end">{actions}</div>}
      </form>
      <Notices />
    </dialog>
  );
}

/** Counts the component among those that native views must make way for. */
export function useCovering(isCovering: boolean) {
  const { covering } = useApp().dialogs;
  useEffect(() => {
    if (!isCovering) return;
    covering.update((count) => count + 1);
    return () => covering.update((count) => count - 1);
  }, [covering, isCovering]);
}

type Ask = { title: string; action: string };

const choices = (cancel: () => void, action: string, danger?: boolean) => (
  <>
    <Button onClick={() => cancel()}>Cancel</Button>
    <Button type="submit" look={danger ? "danger" : "primary"}>
      {action}
    </Button>
  </>
);

/** Resolves to whether the member chose the action. */
export async function confirm(app: App, ask: Ask & { text: ReactNode; danger?: boolean }) {
  const answer = await app.dialogs.show<true>((close) => (
    <Dialog
      title={ask.title}
      onClose={close}
      onSubmit={() => close(true)}
      actions={choices(close, ask.action, ask.danger)}
    >
      <div className="soft">{ask.text}</div>
    </Dialog>
  ));
  return answer === true;
}

/** Resolves to the trimmed text, or to undefined when the member cancels. */
export const askForText = (app: App, ask: Ask & { label: string; value?: string }) =>
  app.dialogs.show<string>((close) => (
    <Dialog
      title={ask.title}
      onClose={close}
      onSubmit={(values) => close(String(values.get("text")).trim())}
      actions={choices(close, ask.action)}
    >
      <Field label={ask.label}>
        <input
          name="text"
          required
          defaultValue={ask.value}
          onInput={({ currentTarget: field }) =>
            field.setCustomValidity(field.value.trim() ? "" : "Please fill out this field.")
          }
          onFocus={(event) => event.target.select()}
        />
      </Field>
    </Dialog>
  ));
