// Counts what the app is used for. Once a chat has been quiet for a while, a small model picks from
// a fixed list the jobs that its new messages ask for. Only the sums of fixed words are sent.
import type { UsageFeature, UsageJob, UsageRecord, UsageRole } from "@ombrelay/types/usage-lists";
import { BRIVANE_PROVIDER_ID } from "../../core/state/model-provider.ts";
import { labelRequest, type MemberMessage, parseJobs } from "./labels.ts";
import {
  type ChatEntry,
  createUsageMemoryStore,
  monthOf,
  type UsageMemory,
  weekOf,
} from "./memory.ts";
import { createOutbox, type IsWanted, type OutboxOptions } from "./outbox.ts";

const USAGE_QUIET_MS = 15 * 60_000;
const MAX_CHATS = 500;
/** Lets the window say who the member is before a check left over from the last run counts. */
const RESUME_GRACE_MS = 60_000;
const RESUME_SPACING_MS = 2000;
// The engine's time of a message may lie on either side of the moment the server sees it taken.
const FIRST_SEEN_MARGIN_MS = 60_000;
const OFF_MARGIN_MS = 60_000;

type Chat = { workspaceId: string; sessionId: string };

export type UsageNeeds = OutboxOptions & {
  /** Whether the telemetry level lets usage be counted. */
  allowed(): boolean;
  readMemory(): Promise<UsageMemory>;
  writeMemory(memory: UsageMemory): Promise<void>;
  /** The member's messages, oldest first. Throws when the engine doesn't answer. */
  readMessages(chat: Chat): Promise<MemberMessage[]>;
  /** The labelling model's answer; null when no such model is offered. */
  label(request: string, isWanted: IsWanted): Promise<string | null>;
  organisation(): Promise<string | null>;
  quietMs?: number;
  now?(): number;
  log?(message: string): void;
};

export type UsageInsights = ReturnType<typeof createUsageInsights>;

export function createUsageInsights(needs: UsageNeeds) {
  const { allowed, quietMs = USAGE_QUIET_MS, now = Date.now } = needs;
  const memory = createUsageMemoryStore(needs);
  const { state, chats, save } = memory;
  const quietTimers = new Map<string, NodeJS.Timeout>();
  /** Rises when the account is forgotten, which voids the checks that are under way. */
  let generation = 0;
  let isStopped = false;

  const counting = () => !isStopped && allowed() && !memory.isOff();
  /** Names only the error's type: its message may quote the chat. */
  const logFailure = (what: string, error: unknown) =>
    needs.log?.(`usage: ${what} (${(error instanceof Error && error.name) || "error"})`);
  const outbox = createOutbox({ ...needs, counting, settleAccount, logFailure });
  const count = (kind: string, value: string) => outbox.add(state.role, { kind, value });
  const onceRead = (act: () => void): void => void memory.ready().then(act);

  function cancel(id: string): void {
    clearTimeout(quietTimers.get(id));
    quietTimers.delete(id);
  }

  function schedule(id: string, delayMs: number): void {
    cancel(id);
    if (isStopped) return;
    const whenQuiet = () => {
      quietTimers.delete(id);
      // After a failure the chat stays unread until its next message or the next start.
      check(id).catch((error: unknown) => logFailure("a chat could not be checked", error));
    };
    quietTimers.set(id, setTimeout(whenQuiet, delayMs).unref());
  }

  function forget(id: string): void {
    cancel(id);
    chats.delete(id);
  }

  function forgetAccount(): void {
    generation++;
    outbox.dropCounts();
    for (const [id, chat] of chats) {
      cancel(id);
      chat.lastCheckedAt = Math.max(chat.lastCheckedAt, now());
    }
    state.role = null;
  }

  /** Returns the bound organisation. What was held for another one is forgotten. */
  async function settleAccount(): Promise<string | null> {
    const bound = await needs.organisation();
    if (bound === null || bound === state.org) return bound;
    if (state.org !== null) forgetAccount();
    state.org = bound;
    save();
    return bound;
  }

  async function check(id: string): Promise<void> {
    if (!counting() || (await settleAccount()) === null) return;
    const chat = chats.get(id);
    if (!chat || !isUnread(chat) || !counting()) return;
    const begunIn = generation;
    const isVoid = () => isStopped || generation !== begunIn || chats.get(id) !== chat;
    const checkedTo = now();

    const all = await needs.readMessages({ workspaceId: chat.workspaceId, sessionId: id });
    if (isVoid() || !counting()) return;
    const messages = all.filter(({ at }) => at > chat.lastCheckedAt);
    if (messages.length > 0) {
      countActivity();
      const found = await findJobs(chat, messages, () => !isVoid() && counting());
      if (isVoid()) return;
      if (found) countJobs(chat, found);
    }
    chat.lastCheckedAt = Math.max(chat.lastCheckedAt, checkedTo);
    save();
  }

  /** Saves at once, so that a label that fails and is tried again doesn't count the week twice. */
  function countActivity(): void {
    const [activeWeek, activeMonth] = [weekOf(now()), monthOf(now())];
    if (activeWeek !== state.activeWeek) count("active_week", "member");
    if (activeMonth !== state.activeMonth) count("active_month", "member");
    Object.assign(state, { activeWeek, activeMonth });
    save();
  }

  /** Null when the chat isn't labelled. */
  async function findJobs({ jobs }: ChatEntry, messages: MemberMessage[], isWanted: IsWanted) {
    // The maker's model never sees what the member sent to a provider of their own.
    if (
      messages.some(({ providerId }) => providerId !== null && providerId !== BRIVANE_PROVIDER_ID)
    ) {
      return null;
    }
    const answer = await needs.label(labelRequest(jobs, messages), isWanted);
    if (answer === null) return null;
    const found = parseJobs(answer);
    if (!found) throw new Error("the answer could not be read");
    return found;
  }

  function countJobs({ jobs }: ChatEntry, found: UsageJob[]): void {
    const added = found.filter((job) => !jobs.includes(job));
    if (jobs.length === 0 && added.length === 0) added.push("unclassified");
    for (const job of added) count("job", job);
    jobs.push(...added);
  }

  function noteMessage({ workspaceId, sessionId: id }: Chat): void {
    const at = now();
    const lastCheckedAt = at - FIRST_SEEN_MARGIN_MS;
    const chat = chats.get(id) ?? {
      workspaceId,
      lastMessageAt: at,
      lastCheckedAt,
      jobs: [],
      features: [],
    };
    Object.assign(chat, { workspaceId, lastMessageAt: at });
    // What is written while counting is off is never read, also after it is on again.
    if (!counting()) chat.lastCheckedAt = Math.max(chat.lastCheckedAt, at + OFF_MARGIN_MS);
    chats.delete(id);
    chats.set(id, chat);
    for (const oldest of [...chats.keys()].slice(0, -MAX_CHATS)) forget(oldest);
    save();
    if (counting()) schedule(id, quietMs);
  }

  function countFeature(feature: UsageFeature, id?: string): void {
    if (id !== undefined) {
      const chat = chats.get(id);
      if (!chat || chat.features.includes(feature) || !counting()) return;
      chat.features.push(feature);
      save();
    }
    count("feature", feature);
  }

  function dropHeld(): void {
    outbox.dropCounts();
    outbox.dropSteps();
  }

  return {
    /** Schedules the checks that the last run left undone. */
    start: () =>
      onceRead(() => {
        const unread = [...chats].filter(([, chat]) => isUnread(chat));
        for (const [index, [id, { lastMessageAt }]] of unread.entries()) {
          const quietInMs = Math.max(RESUME_GRACE_MS, lastMessageAt + quietMs - now());
          schedule(id, quietInMs + index * RESUME_SPACING_MS);
        }
      }),

    /** The engine has just taken a message of the member. */
    noteMessage: (chat: Chat) => onceRead(() => noteMessage(chat)),

    chatDeleted(id: string): void {
      cancel(id);
      onceRead(() => {
        if (!chats.has(id)) return;
        forget(id);
        save();
      });
    },

    /** The caller has checked the records against the lists. */
    record: (records: readonly UsageRecord[]) =>
      onceRead(() => {
        for (const { kind, value } of records) count(kind, value);
      }),

    /** With a chat, counts once for that chat, and only when the member has written in it. */
    feature: (feature: UsageFeature, chat?: string) => onceRead(() => countFeature(feature, chat)),

    setRole: (role: UsageRole | null) =>
      onceRead(() => {
        if (role === state.role) return;
        state.role = role;
        save();
      }),

    /** After a sign-out or for another organisation: no chat of before is read any more. */
    accountLeft: () =>
      onceRead(() => {
        forgetAccount();
        state.org = null;
        save();
      }),

    /** Also true when the stored switch couldn't be read. */
    memberOff: (): Promise<boolean> => memory.ready().then(memory.isOff),

    paused: () => !allowed(),

    /** Call it when nothing may be reported: what was counted before stays unsent for good. */
    dropHeld,

    /** Resolves when the switch is stored. */
    async setMemberOff(off: boolean): Promise<void> {
      await memory.ready();
      if (off) dropHeld();
      await memory.saveSwitch(off);
    },

    /** Never rejects. */
    flush: (): Promise<void> => memory.ready().then(outbox.flush),

    /** Sends nothing: flush first. */
    stop(): void {
      isStopped = true;
      outbox.stop();
      for (const id of quietTimers.keys()) cancel(id);
    },
  };
}

const isUnread = ({ lastCheckedAt, lastMessageAt }: ChatEntry) => lastCheckedAt < lastMessageAt;
