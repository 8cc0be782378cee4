// A route is the part of a page's address from "#/" on; it tells the page what to show.

const MAX_ROUTE_LENGTH = 2048;

export const isRoute = (value: unknown): value is string =>
  typeof value === "string" && value.startsWith("#/") && value.length <= MAX_ROUTE_LENGTH;

export function routeOf(url: string): string | undefined {
  const start = url.indexOf("#/");
  const route = start < 0 ? undefined : url.slice(start);
  return isRoute(route) ? route : undefined;
}

/** A new chat in the project that the address shows. "new=1" keeps the last chat from reopening. */
export function newChatRouteOf(url: string | undefined): string {
  const project = /#\/workspace\/([^/?#]+)/.exec(url ?? "")?.[1];
  return project ? `#/workspace/${project}/session?new=1` : "#/?new=1";
}

export const withRoute = (startUrl: string, route: string | undefined): string =>
  isRoute(route) ? startUrl.split("#", 1)[0] + route : startUrl;

/** Marks the route of a window that opens beside another; its page starts without the sidebar. */
export function asExtraWindow(route: string | undefined): string {
  const base = route?.startsWith("#/") ? route : "#/";
  if (/[?&]extra=1(&|$)/.test(base)) return base;
  return `${base}${base.includes("?") ? "&" : "?"}extra=1`;
}

export function showsChat(url: string, sessionId: string | undefined): boolean {
  const path = routeOf(url)?.split("?", 1)[0];
  return !!path && !!sessionId && path.endsWith(`/session/${encodeURIComponent(sessionId)}`);
}
