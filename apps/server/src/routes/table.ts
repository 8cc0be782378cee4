// Puts the handlers of all route modules into the one table, in its fixed order.
import { addRoute, type Route, type RouteHandler } from "../core/http/routing.ts";
import { ROUTE_ROWS, type RouteName } from "./rows.ts";

/** What a route module returns: its rows' handlers by name, such as "GET /health". */
export type RouteHandlers = Partial<Record<RouteName, RouteHandler>>;

export function createRouteTable(modules: readonly RouteHandlers[]): Route[] {
  const handlers: RouteHandlers = Object.assign({}, ...modules);
  const routes: Route[] = [];
  for (const [method, path, auth] of ROUTE_ROWS) {
    const handler = handlers[`${method} ${path}` as RouteName];
    if (!handler) throw new Error(`No route module has a handler for ${method} ${path}.`);
    addRoute(routes, method, path, auth, handler);
  }
  return routes;
}
