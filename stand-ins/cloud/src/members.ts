import { Refusal } from "./service.ts";
import type { Tokens } from "./tokens.ts";

export type Organization = { id: string; role: string; name: string };
export type Member = { sub: string; name: string; email: string; organizations: Organization[] };

export const SHARED_ORGANIZATION = { id: "org-example", name: "Example Works" };

/** Two colleagues. Each one's personal organisation comes first. */
export const MEMBERS: readonly [Member, Member] = [
  {
    sub: "member-1",
    name: "Ada Lind",
    email: "ada.lind@example.test",
    organizations: [
      { id: "org-personal", role: "owner", name: "Ada Lind" },
      { ...SHARED_ORGANIZATION, role: "admin" },
    ],
  },
  {
    sub: "member-2",
    name: "Bo Ek",
    email: "bo.ek@example.test",
    organizations: [
      { id: "org-personal-2", role: "owner", name: "Bo Ek" },
      { ...SHARED_ORGANIZATION, role: "member" },
    ],
  },
];

export function memberWithId(sub: string) {
  const member = MEMBERS.find((one) => one.sub === sub);
  if (member) return member;
  const known = MEMBERS.map((one) => one.sub).join(", ");
  throw new Refusal(400, "unknown_member", `This cloud has no member "${sub}". It has: ${known}.`);
}

export type Members = ReturnType<typeof createMembers>;

/** Which access token speaks for which member. */
export function createMembers(tokens: Tokens) {
  let inBrowser = MEMBERS[0];

  /** Returns the member who made the call, and refuses a call that no signed-in member made. */
  function check(request: Request) {
    const token = /^Bearer (\S+)$/i.exec(request.headers.get("authorization") ?? "")?.[1];
    const signedIn = tokens.find("access", token ?? "");
    if (signedIn) return memberWithId(signedIn.sub);
    throw new Refusal(401, "invalid_token", "The access token is missing, unknown or has expired.");
  }

  return {
    check,

    /** The member whom the next sign-in is for, as if their session were open in the browser. */
    inBrowser: () => inBrowser,
    switchMember(sub: string) {
      inBrowser = memberWithId(sub);
    },

    /** Checks the member, and returns the organisation that the call names, if it names one. */
    organizationOf(request: Request, header: string) {
      const id = request.headers.get(header);
      const found = check(request).organizations.find((organization) => organization.id === id);
      if (id && !found) {
        throw new Refusal(403, "not_a_member", `You don't belong to the organisation "${id}".`);
      }
      return found;
    },

    /** The same for a call that needs an organisation. */
    requireOrganization(request: Request, header: string) {
      const organization = this.organizationOf(request, header);
      if (!organization) throw new Refusal(400, "missing_org", "Choose an organisation first.");
      return organization;
    },
  };
}
