/*
 * Lets the member write a message, send it, and stop a running turn. Text and items live in the
 * draft that the app keeps for the place, not in this component, and the slots of other features
 * get that same draft. Enter and the Send button share `send`, which passes the draft and
 * `ensureChat` to sendDraft. The chat's status decides only whether stopping is offered; a message
 * can be sent while the agent runs.
 */
import ArrowUp from "lucide-react/icons/arrow-up";
import CircleAlert from "lucide-react/icons/circle-exclamation-point";
import Paperclip from "lucide-react/icons/paperclip";
import Square from "lucide-react/icons/square";
import { type KeyboardEvent, useEffect, useMemo, useRef } from "react";
import { useApp } from "../../app/context.ts";
import type { Place } from "../../app/routes.ts";
import { useStore } from "../../app/store.ts";
import { Slot } from "../../frame/slot.tsx";
import { IconButton, Spinner } from "../../ui/button.tsx";
import { Chip } from "../../ui/layout.tsx";
import { createEnsureChat, sendDraft } from "./send.ts";

/**
 * Keyed by an item's state. Only a pending item holds up sending; a failed one merely shows its
 * sign.
 */
const ITEM_ICONS = { pending: <Spinner />, ready: <Paperclip />, failed: <CircleAlert /> };

export function Composer({ place }: { place: Place }) {
  const app = useApp();
  const { projectId, chatId } = place;
  const draft = app.drafts.of(place);
  // Made anew only for another place, so `send` and the slots share one function across renders.
  const ensureChat = useMemo(() => createEnsureChat(app, place), [app, place]);
  const text = useStore(draft.text);
  const items = useStore(draft.items);
  const status = useStore(app.chats.statuses)[chatId ?? ""];
  // A missing status counts as idle. Any type other than idle counts as running, including the
  // `retry` between two attempts.
  const isRunning = status !== undefined && status.type !== "idle";
  // Items alone aren't enough. Text of two spaces gives false, and "hi" with a failed item gives
  // true, but "hi" with a pending item gives false.
  const canSend = text.trim() !== "" && items.every(({ state }) => state !== "pending");

  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every chat that opens takes the keyboard
  useEffect(() => field.current?.focus(), [place]);

  const props = { place, draft, ensureChat };
  const send = () => void sendDraft(app, props).catch(app.notices.fail);
  const stop = () => app.server.askEngine(projectId!, `POST /session/${chatId}/abort`, {});
  function onKeyDown(event: KeyboardEvent) {
    // While an input method composes a word, Enter accepts it and Escape drops it, so neither key
    // may send or stop here.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape" && isRunning) stop().catch(app.notices.fail);
    // Shift+Enter is left to the field, which adds a line break.
    if (event.key !== "Enter" || event.shiftKey) return;
    // Stands before the check of `canSend`, so Enter adds no line break even when nothing can be
    // sent.
    event.preventDefault();
    if (canSend) send();
  }

  return (
    <div className="composer-row">
      <div className="composer">
        <div className="line wrap composer-chips">
          <Slot views={app.slot("composerRows")} props={props} />
          {items.map(({ id, label, state, note, onRemove }) => (
            <Chip
              key={id}
              label={label}
              icon={ITEM_ICONS[state]}
              onRemove={() => {
                // The item leaves the draft first, so its chip doesn't wait for the item's own
                // clean-up, which may be missing.
                draft.remove(id);
                return onRemove?.();
              }}
            >
              {note && <span className="soft clip">{note}</span>}
            </Chip>
          ))}
        </div>
        <textarea
          ref={field}
          aria-label="Message"
          placeholder="Ask the agent…"
          value={text}
          onChange={({ target }) => draft.text.set(target.value)}
          onKeyDown={onKeyDown}
        />
        <div className="line composer-actions">
          <div className="line wrap grow">
            <Slot views={app.slot("composerActions")} props={props} />
          </div>
          {isRunning && <IconButton look="plain" icon={Square} label="Stop" onClick={stop} />}
          <IconButton
            look="primary"
            icon={ArrowUp}
            label="Send"
            disabled={!canSend}
            onClick={() => {
              // The click took the focus to the button, which is disabled once the draft is empty.
              // The field takes it back, so the member can go on typing.
              field.current?.focus();
              send();
            }}
          />
        </div>
      </div>
    </div>
  );
}
