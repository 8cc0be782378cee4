// What the server, the engine's plugins and the window share about publishing.

export const PUBLISH_PERMISSION = "publish";
export const WITHDRAW_PERMISSION = "withdraw";
export const READ_ARTIFACT_PERMISSION = "read_artifact";

/** Followed by an artifact's id: the pattern for withdrawing one that holds other people's records. */
export const WITHDRAW_RECORDS_PATTERN_PREFIX = "records:";

export const READ_TOKEN_ROUTE = "/app/artifacts/read-token";
export const READ_TEXT_ROUTE = "/app/artifacts/read-text";

/** The longest title that the cloud takes, in UTF-16 code units. */
export const TITLE_MAX_CHARS = 200;

/** What a publish became in the cloud. */
export type PublishedVersion = { id: string; link: string; version: number; access: string };

/** Something that a folder's publish left out. A folder's path ends with "/". */
export type SkippedFile = { path: string; reason: string };

export type PublishResult = PublishedVersion & {
  title: string;
  /** Below the granted folder; "." for that folder itself. */
  path: string;
  /** For a folder: how many files were sent. */
  files?: number;
  /** The first few; `skippedCount` counts them all. */
  skipped?: SkippedFile[];
  skippedCount?: number;
  /** The name of the organisation in which it is published, where that is known. */
  organisation?: string;
  /** Advice for the agent, in English. */
  notes?: string[];
};

/**
 * The member's yes to one publish or withdraw, as the approvals route takes it. A tool's permission
 * question carries it as `metadata.approval`.
 */
export type ArtifactApproval =
  | { permission: typeof PUBLISH_PERMISSION; path: string }
  | { permission: typeof WITHDRAW_PERMISSION; id: string };

export type PublishBadge =
  | { available: false }
  | {
      available: true;
      policy: "allow" | "ask" | "deny";
      published: PublishedVersion | null;
      changedSincePublish: boolean;
      /** The cloud no longer has the artifact, though this app didn't withdraw it. */
      withdrawn?: true;
    };

export type CapabilityRefresh = {
  available: boolean;
  offer: "offered" | "not-offered" | "unknown";
  /** Whether the engine must be reloaded. */
  changed: boolean;
  /** Whether the engine has the artifact tools and shouldn't, or the other way round. */
  toolsMoved: boolean;
};
