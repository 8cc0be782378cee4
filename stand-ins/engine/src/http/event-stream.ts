/** Server-sent events to one reader, who may be slow without holding up the engine. */
import type { ServerResponse } from "node:http";
import type { EngineEvent } from "../events.ts";

const SIGN_OF_LIFE_MS = 30_000;

export function openEventStream(response: ServerResponse) {
  response.writeHead(200, {
    "content-type": "text/event-stream",
    "cache-control": "no-cache",
    "x-accel-buffering": "no",
  });
  response.flushHeaders();

  // What a slow reader has yet to get. A newer state of an item replaces the older, which bounds
  // the queue.
  const waiting = new Map<string, string>();
  let isBlocked = false;
  let count = 0;

  const write = (text: string) => {
    if (!response.writableEnded) isBlocked = !response.write(`data: ${text}\n\n`);
  };
  response.on("drain", () => {
    isBlocked = false;
    for (const [key, text] of waiting) {
      if (isBlocked) return;
      waiting.delete(key);
      write(text);
    }
  });
  // Heartbeats, since clients treat a connection that is silent for minutes as dead.
  const signs = setInterval(() => {
    if (!isBlocked && !response.writableEnded) response.write(":\n\n");
  }, SIGN_OF_LIFE_MS);
  response.on("close", () => clearInterval(signs));

  return {
    send(event: EngineEvent, text: string) {
      if (!isBlocked) return write(text);
      const key = thingOf(event) ?? `event ${count++}`;
      waiting.delete(key);
      waiting.set(key, text);
    },
    end: () => void response.end(),
  };
}

function thingOf({ type, properties }: EngineEvent) {
  if (type !== "message.part.updated") return undefined;
  return (properties.part as { id: string }).id;
}
