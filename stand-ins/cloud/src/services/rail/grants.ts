/** The rail's tokens, and the members' approvals of single calls. */
import { isDeepStrictEqual } from "node:util";
import type { Member, Members, Organization } from "../../members.ts";
import { Refusal } from "../../service.ts";
import { newToken } from "../../tokens.ts";

const APPROVAL_MS = 5 * 60_000;

/** What a scheduled run's token may do without an approval. */
export type Unattended = { allowEverything: boolean; capabilities: string[] };

/** Whom a rail token speaks for. */
export type Caller = { member: Member; organization: Organization; unattended?: Unattended };

type Minted = Caller & {
  expiresAt: number;
  /** Carries the access token that the rail token was made from, and ends with. */
  parent: Request;
};
type Approval = Caller & { capability: string; body: unknown; expiresAt: number };

export function createGrants(members: Members, tokenSeconds: number) {
  const tokens = new Map<string, Minted>();
  let approvals: Approval[] = [];

  return {
    mint(request: Request, organization: Organization, unattended?: Unattended) {
      const token = `zq_mcp_at_${newToken()}`;
      const expiresAt = Date.now() + tokenSeconds * 1000;
      const parent = new Request(request.url, { headers: request.headers });
      tokens.set(token, {
        member: members.check(request),
        organization,
        unattended,
        expiresAt,
        parent,
      });
      return { token, expiresAt: new Date(expiresAt).toISOString(), expiresIn: tokenSeconds };
    },

    /** Refuses a call without a live rail token. A member's own access token is none. */
    check(request: Request): Caller {
      const token = /^Bearer (\S+)$/i.exec(request.headers.get("authorization") ?? "")?.[1];
      const minted = tokens.get(token ?? "");
      if (!minted) throw new Refusal(401, "invalid_token", "The token is unknown.");
      if (minted.expiresAt <= Date.now()) {
        throw new Refusal(401, "invalid_token", "The token has expired.");
      }
      members.check(minted.parent);
      return minted;
    },

    approve(caller: Caller, capability: string, body: unknown) {
      approvals = approvals.filter(({ expiresAt }) => expiresAt > Date.now());
      approvals.push({ ...caller, capability, body, expiresAt: Date.now() + APPROVAL_MS });
    },

    /** Uses up the member's approval of exactly this call, if there is one. */
    takeApproval({ member, organization }: Caller, capability: string, body: unknown): boolean {
      const at = approvals.findIndex(
        (approval) =>
          approval.member === member &&
          approval.organization.id === organization.id &&
          approval.capability === capability &&
          approval.expiresAt > Date.now() &&
          isDeepStrictEqual(approval.body, body),
      );
      if (at >= 0) approvals.splice(at, 1);
      return at >= 0;
    },
  };
}
