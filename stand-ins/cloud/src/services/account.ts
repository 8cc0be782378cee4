/*
 * Tells a caller who they are and which organisations they belong to, as the member check finds
 * them, with the time of the answer.
 */
import type { Members } from "../members.ts";
import { errorObject, type Service } from "../service.ts";

export const createAccount = (members: Members): Service => ({
  showsContent: true,
  errorBody: errorObject,
  endpoints: {
    "GET /v1/me/memberships": (request) => {
      const { sub, organizations } = members.check(request);
      const as_of = new Date().toISOString();
      return Response.json({ orgs: organizations, sub, as_of });
    },
  },
});
