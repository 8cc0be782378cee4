/*
 * Ties the following of a chat to a component: readings become its state, and unmounting or
 * another chat ends the subscription.
 */
import { useEffect, useRef, useState } from "react";
import { useApp } from "../app/context.ts";
import { followTranscript, type Reading } from "./follow-transcript.ts";

/** A chat's newest messages, and the way to get older ones. */
export function useTranscript(projectId: string, chatId: string) {
  const { server, events } = useApp();
  const [reading, setReading] = useState<Reading>({});
  // Held in a ref so that showOlder reaches the current follower; before the effect has run, it
  // does nothing.
  const followed = useRef<ReturnType<typeof followTranscript>>(undefined);
  useEffect(() => {
    const needs = { server, events, onChange: setReading };
    followed.current = followTranscript(needs, { projectId, chatId });
    return followed.current.stop;
  }, [server, events, projectId, chatId]);
  return { ...reading, showOlder: async () => followed.current?.showOlder() };
}
