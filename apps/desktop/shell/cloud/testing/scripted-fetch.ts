import type { Fetch } from "../../sign-in/network-failure.ts";

export type Scripted = Response | Promise<Response> | ((init: RequestInit) => Promise<Response>);

/** A network that gives the responses in order, and `{}` after them. It notes what was sent. */
export function scriptedFetch(responses: Scripted[]) {
  const sent: (RequestInit & { url: string; headers: Record<string, string> })[] = [];
  const fetchImpl: Fetch = async (url, init = {}) => {
    sent.push({ ...init, url, headers: init.headers as Record<string, string> });
    const next = responses.shift() ?? Response.json({});
    return typeof next === "function" ? await next(init) : await next;
  };
  return { sent, fetchImpl };
}

export const json = (status: number, body: unknown = {}) => Response.json(body, { status });

/** A token reader whose tokens tell whether they were forced. */
export const getAccessToken = async (options?: { forceRefresh?: boolean | undefined }) =>
  options?.forceRefresh ? "renewed" : "current";
