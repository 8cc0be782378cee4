import { useEffect, useState } from "react";
import { useApp } from "../app/context.ts";
import type { EngineEvent, Message } from "../clients/engine-types.ts";
import { applyEvent, type Transcript } from "./transcript.ts";

type Reading = { chatId: string; transcript?: Transcript; failure?: unknown };

/** Reads a chat's messages and keeps them current. */
export function useTranscript(projectId: string, chatId: string): Omit<Reading, "chatId"> {
  const { server, events } = useApp();
  const [reading, setReading] = useState<Reading>();

  useEffect(() => {
    let transcript: Transcript | undefined;
    let error: Transcript["error"];
    /** The events that came during the newest reading, which may not hold them. */
    let missed: EngineEvent[] | undefined;
    /** The reply isn't shown before the member's own message has been read. */
    let awaitsOwnMessage = false;

    function show(next: Transcript) {
      transcript = next;
      error = next.error;
      setReading({ chatId, transcript });
    }

    async function read() {
      const meanwhile: EngineEvent[] = [];
      missed = meanwhile;
      try {
        const route = `GET /sessions/${encodeURIComponent(chatId)}/messages` as const;
        const { items } = await server.askIn<{ items: Message[] }>(projectId, route);
        if (missed === meanwhile) show(meanwhile.reduce(applyEvent, { messages: items, error }));
      } catch (failure) {
        if (missed !== meanwhile) return;
        transcript &&= meanwhile.reduce(applyEvent, transcript);
        setReading({ chatId, transcript, failure });
      } finally {
        if (missed === meanwhile) [missed, awaitsOwnMessage] = [undefined, false];
      }
    }

    const stop = events.subscribe((event) => {
      const { type, properties } = event;
      if (type === "server.ready") return void read();
      if (!("sessionID" in properties) || properties.sessionID !== chatId) return;
      if (type === "session.error") error = properties.error;
      missed?.push(event);
      if (transcript && !awaitsOwnMessage) show(applyEvent(transcript, event));
      // No event carries the parts of the member's own message.
      const isOwnMessage = type === "message.updated" && properties.info.role === "user";
      awaitsOwnMessage ||= isOwnMessage;
      if (isOwnMessage || type === "session.idle" || type === "session.deleted") void read();
    });
    void read();
    return () => {
      stop();
      missed = undefined;
    };
  }, [server, events, projectId, chatId]);

  return reading?.chatId === chatId ? reading : {};
}
