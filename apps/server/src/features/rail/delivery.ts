// How far the rail's entry has got into the running engine, for each workspace and engine folder.
// It lives in memory only.
import type { CloudMcpDesiredMetadata } from "./desired/metadata.ts";
import type { CloudMcpFailure } from "./health/failure.ts";

/**
 * Bounds only the `recent` list. The totals go on counting past it.
 */
const REGISTRATION_RECENT_MAX = 20;

/**
 * One attempt to bring a revision into the engine. An entry is replaced as a whole, never changed
 * in place.
 */
type CloudMcpDeliveryEntry = {
  desiredRevision: string;
  metadata: CloudMcpDesiredMetadata;
  state: "pending" | "registering" | "ready" | "failed" | "stale";
  updatedAt: number;
  /** The revision that the engine was last seen to hold. */
  applied?: { revision: string; at: number };
  /**
   * Survives a change of revision, so it can be the time of an attempt at an earlier one.
   */
  lastAttemptAt?: number;
  failure?: CloudMcpFailure;
};

type CloudMcpRegistrationCount = {
  posts: number;
  accepted: number;
  recent: { at: number; accepted: boolean }[];
};

export type Delivery = ReturnType<ReturnType<typeof createDeliveryStore>>;

/** Returns the function that gives one workspace's delivery. */
export function createDeliveryStore() {
  const entries = new Map<string, CloudMcpDeliveryEntry>();
  // Keyed by workspace alone, whereas `entries` is keyed by workspace and folder. Folders of one
  // workspace share a count.
  const counts = new Map<string, CloudMcpRegistrationCount>();

  return (workspaceId: string, directory = "") => {
    // The NUL separator keeps the two parts apart: "ab" with "c" and "a" with "bc" would otherwise
    // make the same key.
    const key = `${workspaceId}\0${directory}`;
    const registrationCount = () =>
      counts.get(workspaceId) ?? { posts: 0, accepted: 0, recent: [] };

    /** A late step of an attempt whose revision has been replaced changes nothing. */
    const mark = (revision: string | undefined, change: Partial<CloudMcpDeliveryEntry>) => {
      const entry = entries.get(key);
      // A field that `change` names with the value undefined overwrites the old one. That is how
      // `failure: undefined` clears an earlier failure, where leaving the field out would keep it.
      if (entry && entry.desiredRevision === revision) entries.set(key, { ...entry, ...change });
    };

    return {
      latestMetadata: () => entries.get(key)?.metadata ?? null,

      recordRegistrationPost(isAccepted: boolean) {
        const { posts, accepted, recent } = registrationCount();
        const post = { at: Date.now(), accepted: isAccepted };
        // Builds a new object and a new list, because `snapshot` hands out the stored ones and an
        // earlier report must not change afterwards.
        counts.set(workspaceId, {
          posts: posts + 1,
          accepted: accepted + Number(isAccepted),
          recent: [...recent, post].slice(-REGISTRATION_RECENT_MAX),
        });
      },

      markDesired(desiredRevision: string, metadata: CloudMcpDesiredMetadata) {
        const before = entries.get(key);
        // What the engine holds counts only if it is this same revision. With "a" applied, wanting
        // "a" again gives "ready", and wanting "b" gives "pending".
        const applied = before?.applied?.revision === desiredRevision ? before.applied : undefined;
        // An earlier failure is not carried over, so wanting a revision again also clears its
        // failure.
        entries.set(key, {
          desiredRevision,
          metadata,
          state: applied ? "ready" : "pending",
          updatedAt: Date.now(),
          applied,
          lastAttemptAt: before?.lastAttemptAt,
        });
      },
      markRegistering(revision: string) {
        mark(revision, { state: "registering", lastAttemptAt: Date.now(), failure: undefined });
      },
      markReady(revision: string) {
        // One reading of the clock, so that `appliedAt` and `updatedAt` agree in the snapshot.
        const at = Date.now();
        const applied = { revision, at };
        mark(revision, { state: "ready", applied, updatedAt: at, failure: undefined });
      },
      markFailed(revision: string, failure: CloudMcpFailure) {
        const at = Date.now();
        // `applied` stays as it was, so a snapshot can be "failed" and still name an applied
        // revision.
        mark(revision, { state: "failed", updatedAt: at, lastAttemptAt: at, failure });
      },
      /** For an engine that has dropped its connections. */
      markWorkspaceStale() {
        // Taking the stored revision makes the check in `mark` pass whichever one it is. With no
        // entry, `mark` does nothing.
        const revision = entries.get(key)?.desiredRevision;
        // Without `applied`, the next `markDesired` of the same revision starts at "pending"
        // instead of "ready", so it counts as undelivered again.
        mark(revision, { state: "stale", applied: undefined, updatedAt: Date.now() });
      },

      /** As the health report shows it. `desiredRevision` is null when no entry is stored. */
      snapshot(desiredRevision: string | null) {
        const last = desiredRevision ? entries.get(key) : undefined;
        // State, failure and applied revision are shown only for the revision asked about; the
        // times of update and attempt and the trigger come from whichever entry is stored. With
        // "a" stored and "b" asked for, the state is "pending" and `appliedRevision` is null, but
        // `lastAttemptAt` is that of "a".
        const own = last?.desiredRevision === desiredRevision ? last : undefined;
        const trigger = last?.metadata.trigger;
        return {
          registrations: registrationCount(),
          state: own?.state ?? (desiredRevision ? "pending" : "not_desired"),
          desiredRevision,
          appliedRevision: own?.applied?.revision ?? null,
          updatedAt: last?.updatedAt ?? null,
          appliedAt: own?.applied?.at ?? null,
          lastAttemptAt: last?.lastAttemptAt ?? null,
          ...(trigger && { trigger }),
          ...(own?.failure && { failure: own.failure }),
        };
      },
    };
  };
}
