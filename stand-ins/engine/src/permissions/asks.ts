/** Evaluates a tool call's permission request, and waits for the member where a rule says "ask". */
import type { Events } from "../events.ts";
import { Failure } from "../http/failure.ts";
import { newId } from "../store/ids.ts";
import type { ToolContext } from "../tool.ts";
import { unlessAborted } from "../waiting.ts";
import { actionFor, type Rule, wildcardMatches } from "./rules.ts";

// Plugins recognise a refusal by how these sentences begin.
const REJECTED = "The user rejected permission to use this specific tool call";
const RULED_OUT =
  "The user has specified a rule which prevents you from using this specific tool call";

/** A tool call the member or a rule said no to. */
export class RefusedError extends Error {
  override name = "RefusedError";
}

type Asker = {
  sessionID: string;
  messageID: string;
  callID: string;
  directory: string;
  rules(): Rule[];
  signal: AbortSignal;
};
type Request = Parameters<ToolContext["ask"]>[0];
type Waiting = {
  asker: Asker;
  event: { id: string; permission: string; patterns: string[]; always: string[] };
  allow(): void;
  refuse(error: Error): void;
};
export type Asks = ReturnType<typeof createAsks>;

export function createAsks(events: Events) {
  const waiting = new Map<string, Waiting>();
  // What an "always" allowed in a folder. It lasts as long as the engine and overrides any rule.
  const allowed = new Map<string, { permission: string; pattern: string }[]>();

  const isAllowed = (directory: string, permission: string, pattern: string) =>
    allowed
      .get(directory)
      ?.some(
        (grant) => grant.permission === permission && wildcardMatches(grant.pattern, pattern),
      ) ?? false;

  /** Returns whether the member had to be asked; throws when the call is refused. */
  async function ask(asker: Asker, request: Request) {
    const { permission, metadata, always = [] } = request;
    const rules = asker.rules();
    const open = request.patterns.filter((pattern) => {
      if (isAllowed(asker.directory, permission, pattern)) return false;
      const action = actionFor(rules, permission, pattern);
      if (action === "deny") throw new RefusedError(`${RULED_OUT}: ${permission} ${pattern}`);
      return action === "ask";
    });
    if (open.length === 0) return false;

    asker.signal.throwIfAborted();
    const id = newId("per");
    const { sessionID, messageID, callID } = asker;
    const tool = { messageID, callID };
    const event = { id, sessionID, permission, patterns: request.patterns, always, metadata, tool };
    const answer = Promise.withResolvers<void>();
    waiting.set(id, { asker, event, allow: answer.resolve, refuse: answer.reject });
    events.publish(asker.directory, "permission.asked", event);
    try {
      await unlessAborted(asker.signal, answer.promise);
    } finally {
      waiting.delete(id);
      events.publish(asker.directory, "permission.replied", { id, sessionID });
    }
    return true;
  }

  return {
    ask,
    /** "reject" refuses, "always" also allows its general patterns from now on, any other word is one yes. */
    reply(id: string, word: string, message?: string) {
      const asked = waiting.get(id);
      if (!asked) throw new Failure(404, "NotFoundError", `No permission ${id} is asked for.`);
      if (word === "reject") {
        const feedback = message?.trim();
        asked.refuse(new RefusedError(feedback ? `${REJECTED}: ${feedback}` : REJECTED));
        return;
      }
      asked.allow();
      if (word !== "always") return;
      const { directory } = asked.asker;
      const { permission, always } = asked.event;
      const grants = always.map((pattern) => ({ permission, pattern }));
      allowed.set(directory, [...(allowed.get(directory) ?? []), ...grants]);
      // What others wait for may be allowed by this answer too.
      for (const other of waiting.values()) {
        const { event } = other;
        const covered = event.patterns.every((pattern) =>
          isAllowed(other.asker.directory, event.permission, pattern),
        );
        if (covered) other.allow();
      }
    },
    list: (directory: string) =>
      [...waiting.values()]
        .filter(({ asker }) => asker.directory === directory)
        .map(({ event }) => event),
  };
}
