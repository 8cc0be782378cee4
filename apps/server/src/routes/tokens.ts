// The client tokens that the host issues.
import { plainWrite, readStringField } from "../core/changes/write-steps.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { isTokenScope, type TokenService } from "../core/http/tokens.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { tokens: TokenService };

export const createTokenRoutes = ({ tokens }: Needs): RouteHandlers => ({
  "GET /tokens": async () => jsonResponse({ items: await tokens.list() }),

  "POST /tokens": plainWrite(async ({ readBody }) => {
    const body = await readBody();
    const scope = readStringField(body, "scope");
    // Checked before `create`, so a refused scope leaves no token behind.
    if (!isTokenScope(scope)) {
      const message = "Token scope must be owner, collaborator, or viewer";
      throw new ApiError(400, "invalid_scope", message);
    }
    // The issued record holds the token itself, which the list leaves out, so the caller has to
    // keep it from this answer.
    const issued = await tokens.create(scope, { label: readStringField(body, "label") });
    return jsonResponse(issued, 201);
  }),

  "DELETE /tokens/:id": plainWrite(async ({ params }) => {
    // `revoke` tells whether there was such a token, which makes a second DELETE of the same id a
    // 404.
    if (await tokens.revoke(params["id"] ?? "")) return { ok: true };
    throw new ApiError(404, "token_not_found", "Token not found");
  }),
});
