// The engine's events of all projects. One stream serves them all, because a browser opens only six
// connections to a server.
import type { EngineEvent } from "./engine-types.ts";
import type { Server } from "./server.ts";

const RETRY_MS = 500;

export type EngineEvents = ReturnType<typeof createEngineEvents>;

export function createEngineEvents(server: Server) {
  const listeners = new Set<(event: EngineEvent) => void>();
  let isOpen = false;

  async function read(signal: AbortSignal) {
    const { body } = await server.send("GET /opencode/global/event", undefined, signal);
    let unfinished = "";
    for await (const text of body!.pipeThrough(new TextDecoderStream())) {
      const lines = text.split("\n");
      lines[0] = unfinished + lines[0];
      unfinished = lines.pop()!;
      for (const line of lines.filter((one) => one.startsWith("data:"))) {
        const { payload } = JSON.parse(line.slice("data:".length));
        isOpen = true;
        for (const listener of [...listeners]) listener(payload);
      }
    }
  }

  return {
    /** Whether events arrive. Before that, "server.ready" tells when they begin to. */
    isOpen: () => isOpen,
    /** Returns a function that ends the subscription. */
    subscribe(listener: (event: EngineEvent) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Follows the stream until the signal, across restarts of the engine and the server. */
    async follow(signal: AbortSignal) {
      while (!signal.aborted) {
        // An engine that ends breaks the stream off. If it stays away, the shell tells the page.
        await read(signal).catch(() => {});
        isOpen = false;
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    },
  };
}
