// Answers the engine's permission requests that the member has answered in advance: in an unattended
// run by what its task allows, in any other chat by what was always allowed in its folder. The engine
// itself never gets an "always", since it would then ask in no chat of the folder, runs included.
import { Transform } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import { findChatUpwards } from "../../core/engine-client/chat-ancestors.ts";
import { type ChatEvent, readChatEvent } from "../../core/engine-client/chat-events.ts";
import type { EngineClient, PermissionRule } from "../../core/engine-client/client.ts";
import { ruleAction } from "../../core/engine-client/permission-rules.ts";

export type PermissionRequest = Extract<ChatEvent, { kind: "permission" }>;
type Heard = { request: PermissionRequest; isAnswered: Promise<boolean> };
type Reply = { body: Uint8Array; onTaken?: (() => Promise<void>) | undefined };

const MOST_HEARD = 500;
const LISTEN_AGAIN_AFTER_MS = 100;

/** What the engine lists has the form of its event. */
async function waitingIn(client: EngineClient, folder?: string): Promise<PermissionRequest[]> {
  const { data } = await client.permission.list(folder);
  return (Array.isArray(data) ? data : []).flatMap((properties) => {
    const found = readChatEvent({ type: "permission.asked", properties });
    return found?.kind === "permission" ? found : [];
  });
}

export type PermissionAnswers = ReturnType<typeof createPermissionAnswers>;

/**
 * `isAmbiguous` tells whether a permission could mean several tools of the connectors, and
 * `switchedOff` returns a sentence for one that the organisation no longer lets anybody give.
 * `isInSettings` tells whether the member's settings allow it for good.
 */
export function createPermissionAnswers(
  isAmbiguous: (permission: string) => Promise<boolean>,
  switchedOff: (permission: string) => Promise<string | undefined> = async () => undefined,
  isInSettings: (permission: string) => Promise<boolean> = async () => false,
) {
  /** By the chat of each active run. */
  const runs = new Map<string, readonly PermissionRule[]>();
  /**
   * By engine and folder. A restarted engine has another address, so what was allowed ends with the
   * engine.
   */
  const always = new Map<string, Map<string, PermissionRule[]>>();
  /** By id, the oldest first. */
  const heard = new Map<string, Heard>();
  const closing = new AbortController();

  const folderOf = async (client: EngineClient, sessionID: string) =>
    pathTextOf(fieldsOf((await client.session.get({ sessionID })).data)["directory"]);

  async function answer(client: EngineClient, request: PermissionRequest): Promise<boolean> {
    if (runs.size + always.size === 0) return false;
    const { id, sessionID, permission, patterns } = request;
    const isRun = (chat: string) => runs.has(chat);
    const run = runs.size > 0 ? await findChatUpwards(client, sessionID, isRun) : undefined;
    const directory = await folderOf(client, sessionID);
    const rules = run ? runs.get(run) : always.get(client.baseUrl)?.get(directory ?? "");
    const actions = patterns.map((pattern) => ruleAction(rules ?? [], permission, pattern));
    const isRefused = actions.includes("deny");
    const isOpen = !isRefused && (actions.length === 0 || actions.includes("ask"));
    // Another computer's engine has settings of its own.
    if (isOpen && !(client.isOwnEngine && (await isInSettings(permission)))) return false;
    const reply = isRefused ? "reject" : "once";
    const { error } = await client.permission.reply({ id, reply, directory });
    return error === undefined;
  }

  function hear(client: EngineClient, request: PermissionRequest): Promise<boolean> {
    const isAnswered = answer(client, request).catch((error) => {
      console.warn("[engine-proxy] could not judge a permission request:", messageOf(error));
      return false;
    });
    heard.set(request.id, { request, isAnswered });
    const [oldest = ""] = heard.keys();
    if (heard.size > MOST_HEARD) heard.delete(oldest);
    return isAnswered;
  }

  /** Resolves to whether the request is answered here, so that nobody else needs to. */
  const answerIfDecided = (client: EngineClient, request: PermissionRequest): Promise<boolean> =>
    heard.get(request.id)?.isAnswered ?? hear(client, request);

  function answerEvent(client: EngineClient, event: unknown): Promise<boolean> | false {
    const found = readChatEvent(event);
    return found?.kind === "permission" && answerIfDecided(client, found);
  }

  /** Listens as long as the engine lives, since the agent also works while no window is open. */
  async function keepAnswering(client: EngineClient) {
    const { signal } = closing;
    try {
      for (;;) {
        for await (const event of client.event.subscribeEverywhere(signal)) {
          void answerEvent(client, event);
        }
        await wait(LISTEN_AGAIN_AFTER_MS, undefined, { signal, ref: false });
      }
    } catch {
      // The engine has ended.
      always.delete(client.baseUrl);
    }
  }

  function listenTo(client: EngineClient): Map<string, PermissionRule[]> {
    const known = always.get(client.baseUrl);
    if (known) return known;
    const allowed = new Map<string, PermissionRule[]>();
    always.set(client.baseUrl, allowed);
    void keepAnswering(client);
    return allowed;
  }

  /** Returns the function that begins to allow it, for when the engine has taken the member's reply. */
  async function allowanceFor(client: EngineClient, asked: PermissionRequest) {
    const folder = await folderOf(client, asked.sessionID);
    if (!folder) return undefined;
    const { id, permission } = asked;
    const added = asked.always.map(
      (pattern) => ({ permission, pattern, action: "allow" }) as const,
    );
    return async () => {
      const allowed = listenTo(client);
      allowed.set(folder, [...(allowed.get(folder) ?? []), ...added]);
      // What other calls wait for may be allowed by this too.
      for (const other of await waitingIn(client, folder)) {
        if (other.id !== id) await hear(client, other);
      }
    };
  }

  return {
    answerIfDecided,

    /** Until the run ends, its rules alone answer for its chat and the sub-agents' below. */
    beginRun: (chat: string, rules: readonly PermissionRule[]) => void runs.set(chat, rules),
    endRun: (chat: string) => void runs.delete(chat),

    /** Answers by the member's settings what the engine asks, which may have read older ones. */
    goBySettings: (client: EngineClient) => void listenTo(client),

    /** Ends what was always allowed under these permissions. */
    forget(isMeant: (permission: string) => boolean): void {
      for (const allowed of always.values()) {
        for (const [folder, rules] of allowed) {
          allowed.set(
            folder,
            rules.filter(({ permission }) => !isMeant(permission)),
          );
        }
      }
    },

    /** Ends all that was always allowed in the folder. */
    forgetFolder: (client: EngineClient, folder: string) =>
      void always.get(client.baseUrl)?.delete(folder),

    /**
     * The member's reply to a request, as the engine is to get it. Call `onTaken` once the engine has
     * taken it: a request that was stopped or refused meanwhile must allow nothing.
     */
    async replyFor(client: EngineClient, id: string, body: Uint8Array): Promise<Reply> {
      const known = heard.get(id)?.request;
      heard.delete(id);
      // The member's words to the agent may be any.
      const { message, ...fields } = fieldsOf(jsonIn(new TextDecoder().decode(body)));
      const says = (word: string) => Object.values(fields).includes(word);
      if (says("reject")) return { body };
      /** The same reply with another word. The engine's routes name its field differently. */
      const saying = (word: string, toAgent = message) => {
        const others = Object.entries(fields).map(([name, value]) => [
          name,
          value === "once" || value === "always" ? word : value,
        ]);
        return Buffer.from(JSON.stringify({ ...Object.fromEntries(others), message: toAgent }));
      };
      // A window also shows what was asked while nobody listened.
      const asked = known ?? (await waitingIn(client)).find((request) => request.id === id);
      // The engine's plugin refuses such a call, but only before the member is asked.
      const refusal = asked && (await switchedOff(asked.permission));
      if (refusal) return { body: saying("reject", refusal) };
      if (!says("always")) return { body };
      return {
        body: saying("once"),
        onTaken:
          asked && !(await isAmbiguous(asked.permission))
            ? await allowanceFor(client, asked)
            : undefined,
      };
    },

    /**
     * Leaves the requests that are answered here out of an event stream. One that two chunks share is
     * shown for the moment until the engine reports its answer.
     */
    hideAnswered(client: EngineClient): Transform {
      async function shown(chunk: Buffer) {
        // One character for each byte, so that what stays is sent on as it came.
        const events = chunk.toString("latin1").split(/(?<=\n\n)/);
        const hidden = events.map((event) => {
          const text = Buffer.from(event, "latin1")
            .toString()
            .replace(/^data:/, "");
          const data = fieldsOf(jsonIn(text));
          return answerEvent(client, data["payload"] ?? data);
        });
        const isHidden = await Promise.all(hidden);
        return Buffer.from(events.filter((_, at) => !isHidden[at]).join(""), "latin1");
      }
      return new Transform({
        transform(chunk: Buffer, _encoding, done) {
          if (!chunk.includes('"permission.asked"')) done(null, chunk);
          else shown(chunk).then((rest) => done(null, rest), done);
        },
      });
    },

    close: () => closing.abort(),
  };
}
