// The route table: ordered rows, of which the first match handles the request.

import type { ApprovalService } from "../changes/approvals.ts";
import type { ReloadEventStore } from "../changes/reload-events.ts";
import type { ServerConfig } from "../config/server-config.ts";
import type { Actor } from "./actor.ts";
import type { HttpRequest, HttpResponse } from "./messages.ts";
import type { TokenService } from "./tokens.ts";

/**
 * What a request must prove: "client" any issued token; "window" that, and the desktop's own window;
 * "host" the host token or an owner's token; "host-token" the host token alone.
 */
export type AuthMode = "none" | "client" | "window" | "host" | "host-token";

export type RouteContext = {
  request: HttpRequest;
  url: URL;
  params: Record<string, string>;
  config: ServerConfig;
  approvals: ApprovalService;
  reloadEvents: ReloadEventStore;
  tokens: TokenService;
  /** None for a route of mode "none". */
  actor?: Actor;
};

export type RouteHandler = (context: RouteContext) => HttpResponse | Promise<HttpResponse>;

export type Route = {
  method: string;
  path: string;
  pattern: RegExp;
  keys: string[];
  auth: AuthMode;
  handler: RouteHandler;
};

export type RouteMatch = Route & { params: Record<string, string> };

const literally = (text: string) => text.replace(/[.*+?^${}()|[\]\\/-]/g, "\\$&");

/** Appends a row; each ":name" of the path takes one segment. */
export function addRoute(
  routes: Route[],
  method: string,
  path: string,
  auth: AuthMode,
  handler: RouteHandler,
): void {
  const keys: string[] = [];
  const pattern = path
    .split(/(:\w+)/)
    .map((piece) => {
      if (!/^:\w+$/.test(piece)) return literally(piece);
      keys.push(piece.slice(1));
      return "([^/]+)";
    })
    .join("");
  routes.push({ method, path, pattern: new RegExp(`^${pattern}$`), keys, auth, handler });
}

/** The first matching row. A path with a segment that can't be decoded matches none. */
export function matchRoute(
  routes: readonly Route[],
  method: string,
  path: string,
): RouteMatch | undefined {
  for (const route of routes) {
    const found = route.method === method ? route.pattern.exec(path) : null;
    if (!found) continue;
    try {
      const params = Object.fromEntries(
        route.keys.map((key, place) => [key, decodeURIComponent(found[place + 1] ?? "")]),
      );
      return { ...route, params };
    } catch {
      return undefined;
    }
  }
  return undefined;
}
