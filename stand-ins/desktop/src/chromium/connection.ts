// The DevTools protocol over Chromium's debugging pipe: JSON messages, each ended by a zero byte.
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
export type CdpEvents = ProtocolMapping.Events;
export type Send = <Method extends keyof Commands>(
  method: Method,
  ...params: Commands[Method]["paramsType"]
) => Promise<Commands[Method]["returnType"]>;

export type CdpSession = {
  id: string;
  send: Send;
  /** Every protocol event by its name, and once more as "*" with the name first. */
  events: EventEmitter<CdpEvents & { "*": [method: string, params: unknown] }>;
};

export type Connection = ReturnType<typeof createConnection>;

type Message = {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
};
type Call = PromiseWithResolvers<unknown> & { sessionId: string; method: string };

/** A command failed in Chromium, most often because its page navigated, crashed or closed. */
export class ProtocolError extends Error {}

/** For commands whose only purpose ends with the page: use as `.catch(ignoreGone)`. */
export function ignoreGone(error: unknown): undefined {
  if (!(error instanceof ProtocolError)) throw error;
}

export function createConnection(output: Writable, input: Readable) {
  const sessions = new Map<string, CdpSession>();
  const calls = new Map<number, Call>();
  let lastId = 0;
  let isClosed = false;

  function openSession(id: string): CdpSession {
    const send = (method: string, params?: unknown) => {
      if (isClosed) return Promise.reject(new ProtocolError(`${method}: Chromium has ended.`));
      const call = { ...Promise.withResolvers(), sessionId: id, method };
      calls.set(++lastId, call);
      output.write(
        `${JSON.stringify({ id: lastId, method, params, sessionId: id || undefined })}\0`,
      );
      return call.promise;
    };
    const session = { id, send, events: new EventEmitter().setMaxListeners(0) } as CdpSession;
    sessions.set(id, session);
    return session;
  }

  /** Chromium never answers the commands that were under way when their page went. */
  function failCalls(reason: string, sessionId?: string) {
    for (const [id, call] of calls) {
      if (sessionId !== undefined && call.sessionId !== sessionId) continue;
      calls.delete(id);
      call.reject(new ProtocolError(`${call.method}: ${reason}`));
    }
  }

  function dispatch({ id, sessionId = "", method = "", params, result, error }: Message) {
    if (id !== undefined) {
      const call = calls.get(id);
      calls.delete(id);
      if (error) call?.reject(new ProtocolError(`${call.method}: ${error.message}`));
      else call?.resolve(result);
      return;
    }
    const child = params?.sessionId ?? "";
    if (method === "Target.attachedToTarget") openSession(child);
    if (method === "Target.detachedFromTarget") {
      sessions.delete(child);
      failCalls("The page has closed.", child);
    }
    if (method === "Inspector.targetCrashed") failCalls("The page has crashed.", sessionId);
    const events = sessions.get(sessionId)?.events as EventEmitter | undefined;
    events?.emit(method, params);
    events?.emit("*", method, params);
  }

  let pieces: Buffer[] = [];
  input.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...pieces, chunk.subarray(start, end)]).toString();
      pieces = [];
      start = end + 1;
      // One turn a message: code that awaits an answer runs before the next event is raised.
      setImmediate(dispatch, JSON.parse(text));
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start));
  });
  const close = () => {
    isClosed = true;
    setImmediate(failCalls, "Chromium has ended.");
  };
  input.on("close", close).on("error", close);
  output.on("error", close);

  return { browser: openSession(""), session: (id: string) => sessions.get(id) };
}
