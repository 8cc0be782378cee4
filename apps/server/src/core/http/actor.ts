import type { TokenScope } from "./tokens.ts";

/** Who a request is. */
export type Actor =
  | { type: "remote"; clientId?: string; tokenHash: string; scope: TokenScope }
  | { type: "host"; tokenHash: string; scope: "owner" };
