/*
 * Draws a chat's messages, then the cards that wait for an answer, then a line while the agent
 * works. The messages come from useTranscript, the status and the open requests from the stores
 * that all chats share. Together they give one word, `state`, which drives the working line, the
 * busy mark and the return of the focus. Older messages load as the member scrolls up: the line at
 * the top comes near, calls `showOlder`, and is mounted anew above the new first message.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import { useApp } from "../../app/context.ts";
import { useStore } from "../../app/store.ts";
import { useTranscript } from "../../chats/use-transcript.ts";
import { Spinner } from "../../ui/button.tsx";
import { Boundary, ErrorText } from "../../ui/errors.tsx";
import { focusComposer } from "../../ui/focus.ts";
import { MessageView, TurnError } from "./message.tsx";
import { RequestCard } from "./request-card.tsx";
import { useFollowEnd } from "./use-follow-end.ts";
import { Welcome } from "./welcome.tsx";

export function Conversation({ projectId, chatId }: { projectId: string; chatId: string }) {
  const { chats } = useApp();
  const { transcript, failure, isBehind, showOlder } = useTranscript(projectId, chatId);
  const status = useStore(chats.statuses)[chatId] ?? { type: "idle" };
  // While the stores aren't current, an idle status may be out of date, so the chat is marked
  // unknown instead of idle.
  const quiet = useStore(chats.isCurrent) ? "idle" : "unknown";
  const waiting = useStore(chats.waiting).filter((one) => one.chatId === chatId);
  // A transcript that is behind still counts as work, so the chat doesn't look finished before its
  // last messages are here.
  const isIdle = status.type === "idle" && !isBehind;
  // A waiting card comes first: a busy chat with one open request is "waiting" and shows no
  // spinner. An idle status with `isBehind` true gives "working".
  const state = waiting.length > 0 ? "waiting" : isIdle ? quiet : "working";
  const messages = transcript?.messages ?? [];
  // Passes the id of the member's latest message. It changes when a new one is sent, but not while
  // the agent's reply grows.
  const scroller = useFollowEnd(messages.findLast(({ info }) => info.role === "user")?.info.id);
  // An answered card vanishes together with the button that had the focus.
  useEffect(() => {
    // The browser gives the focus to the body when the focused element is removed. Only then is it
    // moved, so a member who is busy in another field keeps it.
    if (state !== "waiting" && document.activeElement === document.body) focusComposer();
  }, [state]);

  // Only a transcript that is loaded and empty gives the Welcome. One that isn't here yet goes on
  // to the loading line or the error below.
  if (transcript && messages.length === 0 && !failure) {
    return <Welcome place={{ projectId, chatId }} />;
  }
  // The transcript's own error is drawn only if the last message has none, so no turn shows two.
  // Each card has its own Boundary, so one that can't be drawn leaves the messages and the other
  // cards standing.
  return (
    <div className="scroller conversation-scroller" {...scroller}>
      <div
        className="column conversation"
        role="log"
        aria-label="Conversation"
        aria-busy={state === "working"}
        data-state={state}
      >
        {transcript?.hasOlder && <Older key={messages[0]?.info.id} onSeen={showOlder} />}
        {messages.map((message) => (
          <MessageView key={message.info.id} message={message} projectId={projectId} />
        ))}
        {transcript?.error && !messages.at(-1)?.info.error && (
          <TurnError error={transcript.error} />
        )}
        {!transcript && failure === undefined && <p className="soft small late">Loading…</p>}
        {failure !== undefined && <ErrorText error={failure} />}
        {waiting.map(({ request }) => (
          <Boundary key={request.id}>
            <RequestCard request={request} messages={messages} projectId={projectId} />
          </Boundary>
        ))}
        {state === "working" && (
          <p className="line soft small">
            <Spinner />
            {status.type === "retry" ? `${status.message} Trying again…` : "Working…"}
          </p>
        )}
      </div>
    </div>
  );
}

/** Stands above the messages, and asks for older ones shortly before it comes into view. */
function Older({ onSeen }: { onSeen(): Promise<void> }) {
  const { notices } = useApp();
  const element = useRef<HTMLParagraphElement>(null);
  // The observer is made once per mount, and the effect event still lets it call the latest
  // `onSeen`.
  const ask = useEffectEvent(() => onSeen().catch(notices.fail));
  useEffect(() => {
    // Finds Conversation's outer element by its class. Without that class the root would be null,
    // and the margin would apply to the window.
    const root = element.current!.closest(".scroller");
    const seen = new IntersectionObserver(([entry]) => entry?.isIntersecting && ask(), {
      root,
      rootMargin: "800px 0px 0px",
    });
    seen.observe(element.current!);
    return () => seen.disconnect();
  }, []);
  return (
    <p ref={element} className="soft small">
      Loading older messages…
    </p>
  );
}
