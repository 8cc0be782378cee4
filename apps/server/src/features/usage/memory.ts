// What usage counting remembers between runs. It holds no text of the member.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  isUsageRole,
  isWordOf,
  USAGE_FEATURE_IDS,
  USAGE_JOB_IDS,
  type UsageFeature,
  type UsageJob,
  type UsageRole,
} from "@ombrelay/types/usage-lists";

/** Times are milliseconds since the epoch. */
export type ChatEntry = {
  workspaceId: string;
  lastMessageAt: number;
  /** Messages up to this time count as read. It may lie in the future. */
  lastCheckedAt: number;
  /** What has been counted for this chat, and isn't counted again. */
  jobs: UsageJob[];
  features: UsageFeature[];
};

export type UsageMemory = {
  /** By chat id. The chat that was written in last is the last key. */
  chats: Record<string, ChatEntry>;
  /** The Monday of the last week, and the last month, that were counted as active. */
  activeWeek: string | null;
  activeMonth: string | null;
  memberOff: boolean;
  role: UsageRole | null;
  /** The organisation that the held counts and the chats belong to. */
  org: string | null;
};

/** Reads field by field, so that the member's Off survives damage to the rest. */
export function usageMemoryFrom(stored: unknown): UsageMemory {
  const { chats, activeWeek, activeMonth, memberOff, role, org } = fieldsOf(stored);
  const entries = Object.entries(fieldsOf(chats)).flatMap(([id, value]) => {
    const entry = chatEntryFrom(value);
    return entry ? [[id, entry] as const] : [];
  });
  return {
    chats: Object.fromEntries(entries),
    activeWeek: textOrNull(activeWeek),
    activeMonth: textOrNull(activeMonth),
    memberOff: memberOff === true,
    role: isUsageRole(role) ? role : null,
    org: textOrNull(org),
  };
}

function chatEntryFrom(value: unknown): ChatEntry | undefined {
  const { workspaceId, lastMessageAt, lastCheckedAt, jobs, features } = fieldsOf(value);
  if (typeof workspaceId !== "string" || !Array.isArray(jobs)) return undefined;
  if (typeof lastMessageAt !== "number" || typeof lastCheckedAt !== "number") return undefined;
  return {
    workspaceId,
    lastMessageAt,
    lastCheckedAt,
    jobs: wordsIn(jobs, USAGE_JOB_IDS),
    features: wordsIn(features, USAGE_FEATURE_IDS),
  };
}

/** The distinct entries of a list that are among the words, in the list's order. */
export const wordsIn = <Word extends string>(list: unknown, words: readonly Word[]): Word[] =>
  Array.isArray(list) ? [...new Set(list.filter((entry) => isWordOf(words, entry)))] : [];

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);

/** The Monday of a moment's week in UTC, as "YYYY-MM-DD". */
export function weekOf(moment: number): string {
  const day = new Date(moment);
  day.setUTCDate(day.getUTCDate() - ((day.getUTCDay() + 6) % 7));
  return day.toISOString().slice(0, 10);
}

export const monthOf = (moment: number): string => new Date(moment).toISOString().slice(0, 7);

/** Holds the stored record, which is read once and written whole after each change. */
export function createUsageMemoryStore(store: {
  readMemory(): Promise<UsageMemory>;
  writeMemory(memory: UsageMemory): Promise<void>;
}) {
  const { chats: _, ...state } = usageMemoryFrom(undefined);
  // A map, since a chat's id comes from a request and could be "__proto__".
  const chats = new Map<string, ChatEntry>();
  let reading: Promise<void> | undefined;
  let isRead = false;
  const write = async () =>
    store.writeMemory(structuredClone({ chats: Object.fromEntries(chats), ...state }));

  async function read(): Promise<void> {
    try {
      const { chats: storedChats, ...stored } = await store.readMemory();
      Object.assign(state, stored);
      for (const [id, entry] of Object.entries(storedChats)) chats.set(id, entry);
      isRead = true;
    } catch {
      // The record may hold the member's Off, so nothing is counted or written until they choose.
    }
  }

  return {
    state,
    chats,
    /** Resolves when the one read has ended, however it did. */
    ready: () => (reading ??= read()),
    /** Whether the member switched counting off, or may have. */
    isOff: () => !isRead || state.memberOff,

    /** A failure is ignored: the next save carries the whole record again. */
    save(): void {
      if (isRead) write().catch(() => {});
    },

    /** Stores the member's switch, also over a record that couldn't be read. */
    saveSwitch(off: boolean): Promise<void> {
      isRead = true;
      state.memberOff = off;
      return write();
    },
  };
}
