// Authenticates a request according to its route's mode.

import type { ServerConfig } from "../config/server-config.ts";
import { isMemberRequest } from "../desktop-slots/member-request.ts";
import type { Actor } from "./actor.ts";
import { ApiError } from "./errors.ts";
import type { HttpRequest } from "./messages.ts";
import type { AuthMode, RouteContext } from "./routing.ts";
import { hashToken, type TokenScope, type TokenService, verifyToken } from "./tokens.ts";

/**
 * Narrowed to the one method used here, so a plain object with that method will do, as in the
 * tests.
 */
type Tokens = Pick<TokenService, "scopeForToken">;

const unauthorized = (message: string) => new ApiError(401, "unauthorized", message);

/** Returns who made the request, or throws when the mode doesn't admit them. */
export async function authenticate(
  auth: AuthMode,
  request: HttpRequest,
  config: ServerConfig,
  tokens: Tokens,
): Promise<Actor | undefined> {
  // The result is undefined just for "none", which ignores any credentials sent. Every other mode
  // returns an actor or throws.
  switch (auth) {
    case "none":
      return undefined;
    case "client":
      return requireClient(request, tokens);
    case "window": {
      // The bearer token is judged first, so a request without a valid one gets 401 even if it
      // comes from the window; 403 means the token was good but the window check failed.
      const actor = await requireClient(request, tokens);
      if (isMemberRequest(request)) return actor;
      throw new ApiError(403, "forbidden", "Only the desktop's own window can do this.");
    }
    case "host":
      return requireHost(request, config, tokens);
    case "host-token":
      return requireHostToken(request, config);
    default:
      // A mode added later must never pass unchecked.
      throw new Error(`No check is written for the auth mode ${auth satisfies never}`);
  }
}

export async function requireClient(request: HttpRequest, tokens: Tokens): Promise<Actor> {
  const actor = await bearerOf(request, tokens);
  if (!actor) throw unauthorized("Invalid bearer token");
  return actor;
}

/** The host token, or else an owner's bearer token. */
export async function requireHost(
  request: HttpRequest,
  config: Pick<ServerConfig, "hostToken">,
  tokens: Tokens,
): Promise<Actor> {
  // A missing or wrong host token isn't refused yet: the bearer token gets its turn, and its scope
  // must be exactly "owner". If both fail, the message speaks of the host token.
  const host = hostOf(request, config);
  if (host) return host;
  const actor = await bearerOf(request, tokens);
  if (actor?.scope !== "owner") throw unauthorized("Invalid host token");
  return actor;
}

/**
 * Unlike requireHost, this has no fallback to a bearer token, and it throws synchronously.
 */
export function requireHostToken(
  request: HttpRequest,
  config: Pick<ServerConfig, "hostToken">,
): Actor {
  const host = hostOf(request, config);
  if (!host) throw unauthorized("Invalid host token");
  return host;
}

function hostOf({ headers }: HttpRequest, { hostToken }: Pick<ServerConfig, "hostToken">) {
  const sent = headers.get("x-ombrelay-host-token");
  // An absent or empty header stops here before any comparison, so an empty hostToken can't be
  // matched by sending an empty one.
  if (!sent || !verifyToken(sent, hostToken)) return undefined;
  return { type: "host", tokenHash: hashToken(sent), scope: "owner" } satisfies Actor;
}

async function bearerOf({ headers }: HttpRequest, tokens: Tokens): Promise<Actor | undefined> {
  // The scheme may be in any letter case, but whitespace and at least one more character must
  // follow: "bearer \t C" gives "C", while "Bearer" alone gives undefined and skips the lookup.
  const token = /^Bearer\s+(.+)$/i.exec(headers.get("authorization") ?? "")?.[1];
  const scope = token && (await tokens.scopeForToken(token));
  if (!scope) return undefined;
  const clientId = headers.get("x-ombrelay-client-id");
  // The key is left out when the header is absent, instead of being set to undefined. An empty
  // header is kept as "".
  const named = clientId === null ? {} : { clientId };
  return { type: "remote", ...named, tokenHash: hashToken(token), scope };
}

/** For handlers: throws when the actor's scope is too low. */
export function requireClientScope({ actor }: Pick<RouteContext, "actor">, required: TokenScope) {
  // Routes with the mode "none" have no actor, so a handler that asks for a scope there answers
  // 401.
  if (!actor?.scope) throw unauthorized("Missing token scope");
  if (scopeRank(actor.scope) >= scopeRank(required)) return;
  const details = { required, scope: actor.scope };
  throw new ApiError(403, "forbidden", "Insufficient token scope", details);
}

/** Whether the request carries the server's own token, as the engine's do, and not an issued one. */
export const hasServerToken = ({ actor, config }: Pick<RouteContext, "actor" | "config">) =>
  actor?.tokenHash === hashToken(config.token);

/**
 * Ranks make scopes comparable: a collaborator (2) satisfies "viewer" (1) but not "owner" (3).
 */
export function scopeRank(scope: string): number {
  if (scope === "viewer") return 1;
  return scope === "collaborator" ? 2 : 3;
}
