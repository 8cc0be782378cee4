import type { Members } from "../members.ts";
import { errorObject, type Service } from "../service.ts";

export const createAccount = (members: Members): Service => ({
  showsContent: true,
  errorBody: errorObject,
  endpoints: {
    "GET /v1/me/memberships": (request) => {
      members.check(request);
      const as_of = new Date().toISOString();
      return Response.json({ orgs: members.organizations, sub: members.member.sub, as_of });
    },
  },
});
