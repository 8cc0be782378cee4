// The file sessions of one server, and each workspace's log of the changes made through the server.
// Nothing here is saved.
import { randomUUID } from "node:crypto";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { TokenScope } from "../../core/http/tokens.ts";

const FILE_SESSION_DEFAULT_TTL_MS = 15 * 60_000;
const FILE_SESSION_MIN_TTL_MS = 30_000;
const FILE_SESSION_MAX_TTL_MS = 24 * 60 * 60_000;

/** A short-lived grant of one workspace's files to one token. */
export type FileSession = {
  id: string;
  workspaceId: string;
  workspaceRoot: string;
  actorTokenHash: string;
  actorScope: TokenScope;
  canWrite: boolean;
  createdAt: number;
  expiresAt: number;
  /** `expiresAt` on the clock that only goes forward, by which the session ends. */
  endsAt: number;
};

export type FileChange = {
  workspaceId: string;
  type: "write" | "mkdir" | "delete" | "rename";
  path: string;
  /** Of a rename only. */
  toPath?: string;
  /** Of a write only. */
  revision?: string;
};

export type WorkspaceFileEvent = FileChange & { id: string; seq: number; timestamp: number };

const endAfter = (ttlMs: number, now = Date.now()) => ({
  expiresAt: now + ttlMs,
  endsAt: steadyNow() + ttlMs,
});

export type FileSessionStore = ReturnType<typeof createFileSessionStore>;

export function createFileSessionStore({ maxSessions = 256, maxEventsPerWorkspace = 500 } = {}) {
  const sessions = new Map<string, FileSession>();
  const logs = new Map<string, WorkspaceFileEvent[]>();

  function pruneExpired() {
    const now = steadyNow();
    for (const { id, endsAt } of sessions.values()) if (endsAt <= now) sessions.delete(id);
  }

  function evictIfNeeded() {
    if (sessions.size < maxSessions) return;
    const soonest = sessions.values().reduce((a, b) => (b.endsAt < a.endsAt ? b : a));
    sessions.delete(soonest.id);
  }

  function get(sessionId: string): FileSession | undefined {
    pruneExpired();
    return sessions.get(sessionId);
  }

  /** The number of the workspace's last change; 0 before the first. */
  const cursorOf = (workspaceId: string) => logs.get(workspaceId)?.at(-1)?.seq ?? 0;

  return {
    get,
    cursorOf,

    create(
      input: Omit<FileSession, "id" | "createdAt" | "expiresAt" | "endsAt"> & { ttlMs: number },
    ) {
      pruneExpired();
      evictIfNeeded();
      const { ttlMs, ...grant } = input;
      const createdAt = Date.now();
      const session = { ...grant, id: randomUUID(), createdAt, ...endAfter(ttlMs, createdAt) };
      sessions.set(session.id, session);
      return session;
    },

    renew(sessionId: string, ttlMs: number): FileSession | undefined {
      const session = get(sessionId);
      if (session) Object.assign(session, endAfter(ttlMs));
      return session;
    },

    close: (sessionId: string): boolean => sessions.delete(sessionId),

    recordWorkspaceEvent(change: FileChange): WorkspaceFileEvent {
      const { workspaceId } = change;
      const seq = cursorOf(workspaceId) + 1;
      const event = { id: randomUUID(), seq, ...change, timestamp: Date.now() };
      logs.set(
        workspaceId,
        [...(logs.get(workspaceId) ?? []), event].slice(-maxEventsPerWorkspace),
      );
      return event;
    },

    listWorkspaceEvents: (workspaceId: string, since = 0) => ({
      items: (logs.get(workspaceId) ?? []).filter(({ seq }) => seq > since),
      cursor: cursorOf(workspaceId),
    }),
  };
}

export function parseFileSessionTtlMs(ttlSeconds: unknown): number {
  if (typeof ttlSeconds !== "number") return FILE_SESSION_DEFAULT_TTL_MS;
  const asked = Math.floor(ttlSeconds * 1000);
  return Math.min(Math.max(asked, FILE_SESSION_MIN_TTL_MS), FILE_SESSION_MAX_TTL_MS);
}

/** What a client is shown: never the token's digest, its scope or the folder. */
export function serializeFileSession(session: FileSession) {
  const { id, workspaceId, createdAt, expiresAt, endsAt, canWrite } = session;
  const ttlMs = Math.max(0, endsAt - steadyNow());
  return { id, workspaceId, createdAt, expiresAt, ttlMs, canWrite };
}
