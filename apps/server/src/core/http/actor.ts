import type { TokenScope } from "./tokens.ts";

/** Who made a request. */
export type Actor =
  | { type: "remote"; clientId?: string; tokenHash: string; scope: TokenScope }
  | { type: "host"; tokenHash: string; scope: "owner" };
