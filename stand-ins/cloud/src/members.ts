import { randomBytes } from "node:crypto";
import { Refusal } from "./service.ts";

export const newToken = () => randomBytes(32).toString("base64url");

/** A member's sign-in. When it ends, every token made from it ends too. */
export type SignedIn = { ended: boolean };

export type Members = ReturnType<typeof createMembers>;

/** The one member of this cloud, her organisations, and her tokens. */
export function createMembers() {
  const member = { sub: "member-1", name: "Ada Lind", email: "ada.lind@example.test" };
  // The personal organisation comes first.
  const organizations = [
    { id: "org-personal", role: "owner", name: "Ada Lind" },
    { id: "org-example", role: "admin", name: "Example Works" },
  ];
  const tokens = new Map<string, { signedIn: SignedIn; expiresAt: number }>();

  return {
    member,
    organizations,

    issueAccessToken(signedIn: SignedIn, lifetimeMs: number) {
      for (const [token, { expiresAt }] of tokens) if (expiresAt < Date.now()) tokens.delete(token);
      const token = newToken();
      tokens.set(token, { signedIn, expiresAt: Date.now() + lifetimeMs });
      return token;
    },

    /** Refuses a call that no signed-in member made. */
    check(request: Request) {
      const token = /^Bearer (\S+)$/i.exec(request.headers.get("authorization") ?? "")?.[1];
      const found = token === undefined ? undefined : tokens.get(token);
      if (found && !found.signedIn.ended && found.expiresAt > Date.now()) return;
      throw new Refusal(
        401,
        "invalid_token",
        "The access token is missing, unknown or has expired.",
      );
    },

    /** The organisation a call is made for, if it names one. */
    organizationOf(request: Request, header: string) {
      const id = request.headers.get(header);
      const found = organizations.find((organization) => organization.id === id);
      if (id && !found) {
        throw new Refusal(403, "not_a_member", `You don't belong to the organisation "${id}".`);
      }
      return found;
    },
  };
}
