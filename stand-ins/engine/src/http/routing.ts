import type { IncomingMessage, ServerResponse } from "node:http";
import { segmentsOf } from "./request.ts";

export type Call = {
  /** The path segment that matched a ":" of the route. */
  param(at: number): string;
  query: URLSearchParams;
  /** The folder the request is about. */
  directory: string;
  body(): Promise<Record<string, unknown>>;
  request: IncomingMessage;
  response: ServerResponse;
};
/** Returns the value to send as JSON, or undefined when the handler wrote the response itself. */
type Handler = (call: Call) => unknown;
/** A method, or "*" for any that writes, and a path in which ":" stands for one segment and "*" for all that follow. */
export type Route = [method: string, path: string, handler: Handler];

export function findRoute(routes: Route[], method: string, path: string) {
  const segments = segmentsOf(path);
  for (const [wanted, pattern, handler] of routes) {
    if (!methodFits(wanted, method)) continue;
    const params = match(pattern, segments);
    if (params) return { handler, params };
  }
  return undefined;
}

function methodFits(wanted: string, method: string) {
  const isRead = method === "GET" || method === "HEAD";
  return wanted === "*" ? !isRead : wanted === method || (isRead && wanted === "GET");
}

function match(pattern: string, segments: string[]) {
  const parts = pattern.split("/").slice(1);
  const isOpen = parts.at(-1) === "*";
  if (isOpen) parts.pop();
  if (isOpen ? segments.length < parts.length : segments.length !== parts.length) return undefined;
  const params: string[] = [];
  for (const [at, part] of parts.entries()) {
    const segment = segments[at]!;
    if (part === ":") params.push(segment);
    else if (part !== segment.toLowerCase()) return undefined;
  }
  return params;
}
