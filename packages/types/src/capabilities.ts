// What the window is told when the agent asks the member to approve a capability of the rail.

/** Also the name of the agent's tool. */
export const EXECUTE_CAPABILITY_PERMISSION = "execute_capability";
/** For a capability that delivers something to other people. It is always asked about. */
export const EXECUTE_LOCKED_CAPABILITY_PERMISSION = "execute_locked_capability";

/** A mail draft's size in bytes, and whether that is more than a mail can usually carry. */
export type DraftSize = { totalBytes: number; tooBig: boolean };

export type AttachFacts = {
  name: string;
  size: number;
  folder: string;
  /** What the draft will hold with the file; missing when the draft couldn't be read. */
  draft?: DraftSize & { replaces: boolean; replacedName?: string };
};

export type SendFacts = DraftSize & { attachments: { name: string; size: number }[] };

/** The `metadata` of the engine's permission question. */
export type CapabilityQuestion = {
  capability: string;
  /** The inputs as the rail received them. The member's yes must be recorded for exactly these. */
  body: Record<string, unknown>;
  connection?: string;
  attachFacts?: AttachFacts;
  sendFacts?: SendFacts;
};
