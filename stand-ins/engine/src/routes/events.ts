import { setTimeout as pause } from "node:timers/promises";
import type { Engine } from "../engine.ts";
import { openEventStream } from "../http/event-stream.ts";
import type { Call, Route } from "../http/routing.ts";

/** Sent at once: until the first event, callers assume that the engine isn't listening. */
const FIRST = { type: "server.ready", properties: {} };

export function eventRoutes({ events, instances, faults }: Engine): Route[] {
  function open({ response }: Call) {
    const stream = openEventStream(response);
    const lifeMs = faults["cut-events"];
    if (lifeMs !== undefined) void pause(lifeMs).then(() => response.destroy());
    return stream;
  }

  return [
    [
      "GET",
      "/event",
      (call) => {
        const { dropped } = instances.of(call.directory);
        const stream = open(call);
        stream.send(FIRST, JSON.stringify(FIRST));
        const stop = events.listen(call.directory, stream.send);
        dropped.addEventListener("abort", stream.end);
        call.response.on("close", () => {
          stop();
          dropped.removeEventListener("abort", stream.end);
        });
      },
    ],
    [
      "GET",
      "/global/event",
      (call) => {
        const stream = open(call);
        const wrap = (text: string) => `{"payload":${text}}`;
        stream.send(FIRST, wrap(JSON.stringify(FIRST)));
        const stop = events.listen("everywhere", (event, text) => stream.send(event, wrap(text)));
        call.response.on("close", stop);
      },
    ],
  ];
}
