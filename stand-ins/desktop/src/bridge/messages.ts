// What travels between a page's bridge script and the main process. Types only.

export type FromPage =
  | { kind: "send"; channel: string; args: unknown[] }
  | { kind: "invoke"; id: number; channel: string; args: unknown[] }
  // The page pauses right after sending either of these two, until the reply has come.
  | { kind: "send-sync"; id: number; channel: string; args: unknown[] }
  | { kind: "path-of-file"; id: number }
  | { kind: "script-failed"; message: string };

export type Outcome = { value?: unknown; error?: string };

export type ToPage =
  { kind: "push"; channel: string; args: unknown[] } | ({ kind: "reply"; id: number } & Outcome);

export type BridgeSetup = {
  /** Names the events by which the page's two worlds talk. */
  secret: string;
  /** A long message is sent in pieces of this many characters: one huge one is far slower. */
  pieceLength: number;
  process: { platform: string; arch: string; versions: object; env: object; argv: string[] };
};
